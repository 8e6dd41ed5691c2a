/*
 * Starts the server for WorkBuddy's requests at most once per successful start and keeps the saved
 * port in step with it. `ensure_listener` changes `settings` in place, so callers must build
 * entries with the port only afterwards.
 */
#include "commands/workbuddy/listener.h"

#include "commands/network/port_keeper.h"
#include "commands/workbuddy/endpoint.h"
#include "net/held_ports.h"

namespace desktop_lib::commands::workbuddy {

namespace {

constexpr auto taken_by_other_user =
    "这台电脑上的另一个用户占用了 WorkBuddy 使用的端口，可能已读到发往那里的内容。"
    "请在「适配 WorkBuddy」中再次应用。";

// The server for WorkBuddy's requests. Once it was started, it runs until the process ends.
std::unique_ptr<http::Server>& listener() {
    // The pointer is never destroyed, so the server isn't torn down while static objects are
    // destroyed at exit.
    static auto& server = *new std::unique_ptr<http::Server>;
    return server;
}

}  // namespace

std::uint16_t listener_port() {
    return listener() ? listener()->port() : 0;
}

void ensure_listener(App& app, Settings& settings) {
    if (listener()) {
        // The running server decides the port, even if the caller has just set it to 0. Saving it
        // is left to the caller here.
        settings.port = listener()->port();
        return;
    }
    const auto* reason = is_taken_by_other_user(settings.port)
                             ? taken_by_other_user
                             : "WorkBuddy 接入端口无法使用，请退出占用该端口的程序后重试。";
    auto server = or_fail(reason, [&] {
        return std::make_unique<http::Server>(
            http::ServerOptions{.thread_name = "workbuddy", .port = settings.port}, endpoint(app));
    });
    // The port requested may be 0, so take the one that the server really has.
    settings.port = server->port();
    write_settings(app, settings);
    // Kept only after the settings are saved. If saving throws, `listener` stays empty and the
    // next call tries again.
    listener() = std::move(server);
    port_keeper::renew(app);
}

}  // namespace desktop_lib::commands::workbuddy
