#pragma once

#include "bridge/app.h"

// After our end Codex and others still send to our ports. Somebody else who listened there could
// answer for the model, and have commands run.
namespace desktop_lib::commands::port_keeper {

// For a server whose port has just got into other programs' files.
void renew(const App& app);

void on_start(App& app);
void on_exit(App& app);

}  // namespace desktop_lib::commands::port_keeper
