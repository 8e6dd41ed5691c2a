#pragma once

#include "bridge/commands.h"

// Opens Codex in the terminal of Visual Studio Code. An extension of ours does that, because the
// editor's own program can only open folders.
namespace desktop_lib::commands::vscode_bridge {

// The id of Visual Studio Code in the list of terminals. The program itself is named "code".
inline constexpr std::string_view editor_id = "vscode";

bool editor_is_installed();

// Opens the folder in Visual Studio Code, and Codex in that editor's terminal. Throws a Failure
// with a code, such as "vscode_missing", for which the page shows a message.
void open_codex(App& app, const std::filesystem::path& executable, const std::string& directory);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::vscode_bridge
