#pragma once

#include <functional>
#include <string>
#include <vector>

#include "commands/codex/home.h"

// Codex in a terminal leaves a server behind ("app-server daemon"), which keeps every thread open
// that it has worked with, also when the terminal is gone.
namespace desktop_lib::commands::codex_migrate {

using codex::Path;

// The threads that it has open, by their ids. Never fails.
std::vector<std::string> threads_in_terminal_server(const Path& codex_home);

// Does the work, which may not fail, while that server is away. Terminals that are open wait for it
// and go on. Fails when it doesn't stop. Blocks.
void without_terminal_server(const Path& codex_home, const std::function<void()>& work);

}  // namespace desktop_lib::commands::codex_migrate
