#pragma once

#include <string_view>

#include "shell/shell.h"

// The files that tell the desktop about the program: its entry in the menu and its icon.
namespace korvel::shell::desktop_entry {

// Returns this program's path, quoted for the command in a desktop entry.
std::string quoted_program();
// Returns whether the text is a single path, quoted in the same way.
bool is_quoted_path(std::string_view text);

// Returns the beginning of a desktop entry: the program's name, and the command that starts it with
// these arguments.
std::string text(const Application& application, std::string_view arguments);

// Returns the file name of the program's desktop entries. The entry in the menu and the one in the
// autostart folder have the same name, so that desktops take them for one program.
std::string file_name(const Application& application);

// Returns the folder that the environment variable names, or else `usual` in the user's home.
std::filesystem::path user_folder(const char* variable, const char* usual);

// Returns the path at which `install` saves the program's icon.
std::filesystem::path picture_path(const std::string& identifier);

// Adds the program to the user's menu. Desktops look there for the name and icon of a window, a
// notification or a running program.
void install(const Application& application, std::string_view picture);

}  // namespace korvel::shell::desktop_entry
