#pragma once

#include "bridge/app.h"

// Keeps our servers' ports after this program has ended. Codex and other programs still send
// requests there. Another user who listened on such a port could answer in the model's place, and
// so make Codex run commands.
namespace desktop_lib::commands::port_keeper {

// Also keeps the ports of servers that were started since the last call. Call this after writing
// such a port into another program's file.
void renew(const App& app);

void on_start(App& app);
void on_exit(App& app);

}  // namespace desktop_lib::commands::port_keeper
