#pragma once

#include "bridge/app.h"

// After our end Codex and others still send to our ports, and so do they during an update. Somebody
// else who listened there could answer for the model, and have commands run.
namespace desktop_lib::commands::port_keeper {

void on_start(App& app);
void on_exit(App& app);

}  // namespace desktop_lib::commands::port_keeper
