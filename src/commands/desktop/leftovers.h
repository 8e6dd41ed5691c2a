#pragma once

#include "bridge/app.h"

// Secrets that a crash has left in temporary files.
namespace desktop_lib::commands::leftovers {

void on_start(App& app);

}  // namespace desktop_lib::commands::leftovers
