#pragma once

#include "bridge/commands.h"

namespace desktop_lib::commands::codex_cli {

enum class TerminalKind { terminal, vscode };
constexpr auto json_names(TerminalKind) {
    return std::array{json::named("terminal", TerminalKind::terminal),
                      json::named("vscode", TerminalKind::vscode)};
}

struct TerminalApp {
    std::string id;
    std::string name;
    TerminalKind kind = TerminalKind::terminal;

    static constexpr auto fields = std::tuple{
        json::required("id", &TerminalApp::id),
        json::required("name", &TerminalApp::name),
        json::required("kind", &TerminalApp::kind),
    };
};

// Returns the terminals on this computer in which Codex can run, including Visual Studio Code.
std::vector<TerminalApp> list_terminal_apps();

// Opens Codex in this terminal and folder. Throws a Failure with a code, such as
// "terminal_missing", for which the page shows a message.
void open_codex_cli(App& app, const std::string& terminal, const std::string& directory);

// Continues a thread in the terminal that the user wants, or in another one if that isn't
// installed.
void resume_codex(App& app, const std::string& wanted, const std::string& thread_id,
                  const std::string& directory);

}  // namespace desktop_lib::commands::codex_cli
