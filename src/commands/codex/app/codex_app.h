#pragma once

#include <filesystem>

#include "bridge/commands.h"

// Codex's own desktop application: finds it, checks whether it runs, and opens it.
namespace desktop_lib::commands::codex_app {

struct CodexAppStatus {
    bool supported = false;  // Whether Korvel can install the application on this system.
    bool installed = false;
    std::optional<std::string> path;
    std::optional<std::string> display_name;
    bool store_available = false;
    std::optional<std::string> version;
    std::optional<std::string> build;

    static constexpr auto fields = std::tuple{
        json::required("supported", &CodexAppStatus::supported),
        json::required("installed", &CodexAppStatus::installed),
        json::optional("path", &CodexAppStatus::path),
        json::optional("displayName", &CodexAppStatus::display_name),
        json::required("storeAvailable", &CodexAppStatus::store_available),
        json::optional("version", &CodexAppStatus::version),
        json::optional("build", &CodexAppStatus::build),
    };
};

// Returns the application's folder ("bundle"), if it is installed. Never throws. Blocks, like all
// functions in this header.
std::optional<std::filesystem::path> installed_app_path();

// Returns the Codex program inside the bundle.
std::optional<std::filesystem::path> executable();

CodexAppStatus detect();

// A running process whose program is in the bundle. Processes that Korvel has started don't count.
struct AppProcess {
    int id;
    bool is_app_server;
};
std::vector<AppProcess> running_processes(const std::filesystem::path& bundle);

// Returns the process ids of the installed application's app-servers.
std::vector<int> app_servers();

// Opens the bundle, or brings the running application to the front.
void open(const std::filesystem::path& bundle);

// Shows one of Codex's threads in the application.
void open_codex_thread(const std::string& id);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_app
