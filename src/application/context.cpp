/*
 * Gathers what the shell needs to create the application: names and version from `deployment`, the
 * folders from the caller, and a content policy built anew on each call.
 */
#include "application/application.h"
#include "deployment.h"

namespace desktop_lib {

namespace {

// Returns the Content-Security-Policy of the pages. Only development mode allows plain HTTP to this
// machine.
std::string content_policy() {
    using namespace deployment;
    const std::string_view loopback = development() ? "http://localhost:* http://127.0.0.1:* " : "";
    // The three plain `{}` take the hosts in the order of the arguments, while named ones can
    // repeat. Adjacent literals join without a separator, so each needs its own trailing space.
    return fmt::format(
        "default-src 'self'; "
        "img-src 'self' asset: https://asset.localhost data: blob: https://{} https://{} "
        "https://{}; "
        "style-src 'self' 'unsafe-inline'; "
        "script-src 'self'; "
        "connect-src 'self' ipc: http://ipc.localhost https://{product} https://www.{product} "
        "https://{service} https://*.{service} wss://{product} wss://{service} wss://*.{service} "
        "{loopback}ws://127.0.0.1:* ws://localhost:*; "
        "object-src 'none'; "
        "base-uri 'self'; "
        "frame-ancestors 'none'",
        image_cache_host, skill_storage_host, raw_files_host, fmt::arg("product", product_domain),
        fmt::arg("service", service_domain), fmt::arg("loopback", loopback));
}

}  // namespace

// The label "main" must match the one that `set_up` looks up to hide the window for "--autostart".
shell::Application application_context(const Folders& folders) {
    return {
        .name = deployment::product_name,
        .version = deployment::version,
        .identifier = deployment::identifier,
        .data_folder = folders.data,
        .cache_folder = folders.cache,
        .content_policy = content_policy(),
        .main_window = {.label = "main",
                        .title = deployment::product_name,
                        .size = {760, 720},
                        .minimum_height = 640},
    };
}

}  // namespace desktop_lib
