#pragma once

#include "bridge/commands.h"

// Codex in the terminal of Visual Studio Code. An extension of ours opens it there: the editor's
// own program can only open folders.
namespace desktop_lib::commands::vscode_bridge {

// Its id among the terminals, which is not the name of its program.
inline constexpr std::string_view editor_id = "vscode";

bool editor_is_installed();

// Opens the folder in the editor and Codex in there. Fails with codes that the page knows.
void open_codex(App& app, const std::filesystem::path& executable, const std::string& directory);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::vscode_bridge
