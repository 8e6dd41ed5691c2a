#include "commands/cli/automation/status.h"

#include "base/paths.h"
#include "commands/cli/automation/control.h"
#include "commands/cli/automation/launcher.h"
#include "commands/cli/automation/requests.h"
#include "commands/cli/automation/skill.h"
#include "commands/codex/configuration/relay_status.h"
#include "commands/codex/home.h"
#include "commands/proxy/codex_http_proxy/server.h"
#include "deployment.h"

namespace desktop_lib::commands::automation {

namespace {

// Returns the path as text, or nothing if the path can't be determined.
template <class F>
std::optional<std::string> path_text(F path) {
    try {
        return paths::text_of(path());
    } catch (const Failure&) {
        return std::nullopt;
    }
}

// Returns whether Codex's configuration names the running proxy and was changed only by Korvel.
bool is_relay_ready(const codex_http_proxy::CodexProxyStatus& proxy) {
    if (!proxy.running || !proxy.upstream_configured) return false;
    try {
        const auto relay = codex::read_status();
        const auto address = proxy.port
                                 ? std::optional(fmt::format("http://127.0.0.1:{}/v1", *proxy.port))
                                 : std::nullopt;
        return relay.config_readable && relay.config_owner == codex_merge::korvel_writer &&
               relay.link_drift.empty() && relay.base_url == address;
    } catch (const Failure&) {
        return false;
    }
}

std::vector<OperationLog> recent_logs(App& app) {
    const auto logs = running().with([&](const auto& control) {
        return control ? control->recent.copy() : read_logs(app.folders().logs);
    });
    return {logs.begin(), logs.end()};
}

}  // namespace

PublicStatus public_status() {
    const auto proxy = codex_http_proxy::codex_proxy_status();
    return {
        .cli_path = path_text([] { return launcher().path(); }),
        .codex_home = path_text(codex::codex_dir),
        .management_ready = page_ready(),
        // The views that `korvel desktop open` can show, except for "workbuddy". All of them are in
        // frontend/src/app/commandLine/methods.ts.
        .pages = {"overview", "usage", "connection", "settings", "zelvo", "customrelay",
                  "contextwindow", "codexconfig", "skills", "automation", "lab"},
        .proxy_running = proxy.running,
        .relay_ready = is_relay_ready(proxy),
        .version = deployment::version,
    };
}

DesktopCliStatus desktop_cli_status(App& app) {
    const auto skills = skill_installation();
    std::vector<std::string> skill_paths;
    for (const auto& path : skills.installed_paths) skill_paths.push_back(paths::text_of(path));
    return {
        .cli_path = paths::text_of(launcher().path()),
        .desktop = public_status(),
        .enabled = running().copy() != nullptr,
        .installed = is_launcher_installed(),
        .logs = recent_logs(app),
        .skill_conflict = skills.conflict,
        .skill_installed = !skill_paths.empty(),
        .skill_installed_paths = skill_paths,
        .skill_path = paths::text_of(skill().path()),
        .skill_update_available = skills.update_available,
    };
}

}  // namespace desktop_lib::commands::automation
