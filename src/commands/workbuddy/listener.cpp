#include "commands/workbuddy/listener.h"

#include "commands/workbuddy/endpoint.h"

namespace desktop_lib::commands::workbuddy {

namespace {

// Runs from its first start until the process ends.
std::unique_ptr<http::Server>& listener() {
    static auto& server = *new std::unique_ptr<http::Server>;
    return server;
}

}  // namespace

std::uint16_t listener_port() {
    return listener() ? listener()->port() : 0;
}

void ensure_listener(App& app, Settings& settings) {
    if (listener()) {
        settings.port = listener()->port();
        return;
    }
    auto server = or_fail("WorkBuddy 接入端口无法使用，请退出占用该端口的程序后重试。", [&] {
        return std::make_unique<http::Server>(
            http::ServerOptions{.thread_name = "workbuddy", .port = settings.port}, endpoint(app));
    });
    settings.port = server->port();
    write_settings(app, settings);
    listener() = std::move(server);
}

}  // namespace desktop_lib::commands::workbuddy
