#pragma once

#include "bridge/commands.h"

// Opens Codex in the terminal of Visual Studio Code. An extension of ours does that, because the
// editor's own program can only open folders.
namespace desktop_lib::commands::vscode_bridge {

// The editor's id in the list of terminals. Its program has another name.
inline constexpr std::string_view editor_id = "vscode";

bool editor_is_installed();

// Opens the folder in the editor, and Codex in the editor's terminal. Throws a Failure with a code
// that the page knows.
void open_codex(App& app, const std::filesystem::path& executable, const std::string& directory);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::vscode_bridge
