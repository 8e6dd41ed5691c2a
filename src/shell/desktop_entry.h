#pragma once

#include <string_view>

#include "shell/shell.h"

// The files by which the desktop knows the program.
namespace korvel::shell::desktop_entry {

// This program's path as it stands in the command of an entry.
std::string quoted_program();

// Says how the program is started, with the given arguments.
std::string text(const Application& application, std::string_view arguments);

// The same for the autostart folder and the menu: desktops then see one program in both.
std::string file_name(const Application& application);

// The folder that the variable names, else the usual one in the user's home.
std::filesystem::path user_folder(const char* variable, const char* usual);

// Where `install` puts the program's picture.
std::filesystem::path picture_path(const std::string& identifier);

// Puts the program among the user's others. There desktops look up the name and picture of a
// window, a notification, a running program.
void install(const Application& application, std::string_view picture);

}  // namespace korvel::shell::desktop_entry
