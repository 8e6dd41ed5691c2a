#include "commands/zelvo/remote/remote.h"

#include "base/guarded.h"
#include "commands/zelvo/remote/app_server.h"
#include "commands/zelvo/remote/group_records.h"
#include "deployment.h"

namespace desktop_lib::commands::remote {

namespace {

// ---- The window's app-server

using Slot = std::optional<AppServer>;

Guarded<Slot>& window_server() {
    static Guarded<Slot> server;
    return server;
}

// Returns the address of the app-server. Starts it if it isn't running.
AppServerEndpoint endpoint_of(App& app, Slot& server, const AppServerOptions& options) {
    if (!server || !server->is_running()) {
        // Destroy the old app-server first, so that its port is free again.
        server.reset();
        server.emplace(app, options);
    }
    return server->endpoint();
}

AppServerEndpoint start_codex_app_server(App& app, std::optional<std::uint16_t> port,
                                         const std::optional<std::string>& codex_path) {
    return window_server().with([&](Slot& server) {
        return endpoint_of(app, server, {.port = port, .codex_path = codex_path});
    });
}

// ---- Runners

struct Runners {
    std::map<std::string, Slot> by_id;
    bool ended = false;  // Korvel is quitting, so no runner may start: it would outlive Korvel.
};

Guarded<Runners>& runners() {
    static Guarded<Runners> runners({}, "Runner Registry 锁已损坏");
    return runners;
}

bool is_plain(std::string_view text) {
    return std::ranges::all_of(text, [](unsigned char character) {
        return std::isalnum(character) || character == '_' || character == '-';
    });
}

void check_runner_id(const std::string& id) {
    if (id.empty() || id.size() > 128 || !is_plain(id)) throw Failure("runnerId 非法");
}

void check_run_scope_token(std::string_view token) {
    constexpr std::size_t length = 47;
    if (token.size() != length || !token.starts_with(deployment::run_token_prefix) ||
        !is_plain(token)) {
        throw Failure("任务计费凭据不合法");
    }
}

AppServerEndpoint zelvo_start_runner(App& app, const std::string& id,
                                     const std::optional<std::string>& codex_path,
                                     const std::string& run_scope_token) {
    check_runner_id(id);
    check_run_scope_token(run_scope_token);
    return runners().with([&](Runners& runners) {
        if (runners.ended) throw Failure("Korvel 正在退出");
        Slot& server = runners.by_id[id];
        return endpoint_of(app, server,
                           {.codex_path = codex_path, .run_scope_token = run_scope_token});
    });
}

void zelvo_check_runner(const std::optional<std::string>& codex_path) {
    usable_program(codex_path);
}

void zelvo_stop_runner(const std::string& id) {
    check_runner_id(id);
    runners().with([&](Runners& runners) { runners.by_id.erase(id); });
}

void zelvo_stop_all_runners() {
    runners().with([](Runners& runners) { runners.by_id.clear(); });
}

}  // namespace

void add_commands(Commands& commands) {
    commands.in_order("start_codex_app_server", start_codex_app_server, "port", "codexPath");
    commands.in_background("zelvo_check_runner", zelvo_check_runner, "codexPath");
    commands.in_order("zelvo_start_runner", zelvo_start_runner, "runnerId", "codexPath",
                      "runScopeToken");
    commands.in_order("zelvo_stop_runner", zelvo_stop_runner, "runnerId");
    commands.in_order("zelvo_stop_all_runners", zelvo_stop_all_runners);
}

void on_start(App& app) {
    end_orphans(group_records_of(app));
}

void on_exit(App&) {
    // After an unexpected error, `with` would refuse access to the app-servers. End them even then.
    // Otherwise, Codex could keep running after Korvel has quit.
    window_server().with_even_broken([](Slot& server) { server.reset(); });
    runners().with_even_broken([](Runners& runners) {
        runners.ended = true;
        runners.by_id.clear();
    });
}

}  // namespace desktop_lib::commands::remote
