#pragma once

#include "bridge/app.h"
#include "commands/cli/automation/operation_log.h"

namespace desktop_lib::commands::automation {

// The status of the running application, as agents and scripts see it.
struct PublicStatus {
    std::optional<std::string> cli_path, codex_home;
    bool desktop_running = true;
    bool management_ready = false;
    std::vector<std::string> pages;
    bool proxy_running = false;
    bool relay_ready = false;  // Codex works through Korvel's proxy.
    std::string version;

    static constexpr auto fields = std::tuple{
        json::optional("cliPath", &PublicStatus::cli_path),
        json::optional("codexHome", &PublicStatus::codex_home),
        json::required("desktopRunning", &PublicStatus::desktop_running),
        json::required("managementReady", &PublicStatus::management_ready),
        json::required("pages", &PublicStatus::pages),
        json::required("proxyRunning", &PublicStatus::proxy_running),
        json::required("relayReady", &PublicStatus::relay_ready),
        json::required("version", &PublicStatus::version),
    };
};

// What the page shows about the command `korvel`, and about the skill that teaches agents to use
// it.
struct DesktopCliStatus {
    std::string cli_path;
    PublicStatus desktop;
    bool enabled = false;
    bool installed = false;
    std::vector<OperationLog> logs;
    bool skill_conflict = false;
    bool skill_installed = false;
    std::vector<std::string> skill_installed_paths;
    std::string skill_path;
    bool skill_update_available = false;

    static constexpr auto fields = std::tuple{
        json::required("cliPath", &DesktopCliStatus::cli_path),
        json::required("desktop", &DesktopCliStatus::desktop),
        json::required("enabled", &DesktopCliStatus::enabled),
        json::required("installed", &DesktopCliStatus::installed),
        json::required("logs", &DesktopCliStatus::logs),
        json::required("skillConflict", &DesktopCliStatus::skill_conflict),
        json::required("skillInstalled", &DesktopCliStatus::skill_installed),
        json::required("skillInstalledPaths", &DesktopCliStatus::skill_installed_paths),
        json::required("skillPath", &DesktopCliStatus::skill_path),
        json::required("skillUpdateAvailable", &DesktopCliStatus::skill_update_available),
    };
};

// Both functions read files, so they may block.
PublicStatus public_status();
DesktopCliStatus desktop_cli_status(App& app);

}  // namespace desktop_lib::commands::automation
