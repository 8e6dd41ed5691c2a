#pragma once

#include <set>
#include <string>

#include "commands/codex/home.h"

// The server that Codex starts for its terminals ("app-server daemon"). It goes on running when the
// terminals are closed. It reads the provider and the API key only when it starts or opens a
// thread, so it doesn't notice when Korvel changes them.
namespace desktop_lib::commands::codex_migrate {

using codex::Path;

struct TerminalServer {
    pid_t process;
    std::int64_t started_ms;        // Since 1970.
    std::set<std::string> threads;  // The ids of the threads that it has open.
    bool runs_commands;             // Whether commands that a model has started still run.
};
// Returns nothing if no such server is running. Never throws.
std::optional<TerminalServer> terminal_server(const Path& codex_home);

// Lets Codex restart the server. This interrupts turns, which then go on in the terminals that show
// them. Blocks for a moment. Throws if Codex can't be started.
void restart(const Path& codex_home, const TerminalServer& server);

// Restarts the server as soon as the commands that it runs have ended, even if Korvel has ended by
// then.
void restart_later(const Path& codex_home, const TerminalServer& server);

}  // namespace desktop_lib::commands::codex_migrate
