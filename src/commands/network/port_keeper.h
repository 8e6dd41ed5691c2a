#pragma once

#include "bridge/app.h"

// Keeps the ports of Korvel's servers occupied after Korvel has ended, because Codex and other
// programs still send requests there. Otherwise, another user could listen on such a port, answer
// in the model's place, and so make Codex run commands.
namespace desktop_lib::commands::port_keeper {

// Starts a process that keeps all ports occupied that our servers have used so far. Call this after
// writing such a port into another program's configuration.
void renew(const App& app);

void on_start(App& app);
void on_exit(App& app);

}  // namespace desktop_lib::commands::port_keeper
