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

// Returns the folder of Codex's desktop application (its "bundle"), if the application is
// installed. Never throws. Blocks, like all functions in this header.
std::optional<std::filesystem::path> installed_app_path();

// Returns the path of the command-line program "codex", which is a part of the desktop application.
std::optional<std::filesystem::path> executable();

CodexAppStatus detect();

// A process of Codex's desktop application. Processes that Korvel itself has started are left out.
struct AppProcess {
    int id;
    bool is_app_server;
};
std::vector<AppProcess> running_processes(const std::filesystem::path& bundle);

// Returns the process ids of all "codex app-server" programs that the desktop application runs.
std::vector<int> app_servers();

// Opens Codex's desktop application, or brings it to the front if it is running.
void open(const std::filesystem::path& bundle);

// Shows one of Codex's threads in the desktop application.
void open_codex_thread(const std::string& id);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_app
