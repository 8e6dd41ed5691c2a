#pragma once

#include <set>
#include <string>

#include "commands/codex/home.h"

// Codex in a terminal leaves a server behind ("app-server daemon"). It keeps every thread open that
// it has worked with, also when the terminal is gone, and goes on with the provider that a thread
// had when it was opened.
namespace desktop_lib::commands::codex_migrate {

using codex::Path;

struct TerminalServer {
    pid_t process;
    std::int64_t started_ms;        // since 1970
    std::set<std::string> threads;  // that it has open, by their ids
    bool runs_commands;             // for agents, also when their turn is over
};
// Never fails.
std::optional<TerminalServer> terminal_server(const Path& codex_home);

// Codex starts it anew. What it has open is interrupted, and goes on in the terminals that show it.
// Blocks for a moment; fails when Codex can't be started.
void restart(const Path& codex_home, const TerminalServer& server);

// The same as soon as its commands have ended, also when this program is gone by then.
void restart_later(const Path& codex_home, const TerminalServer& server);

}  // namespace desktop_lib::commands::codex_migrate
