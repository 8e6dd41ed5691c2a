#pragma once

#include "bridge/app.h"

// Deletes temporary files that a crash has left behind, because they may contain secrets.
namespace desktop_lib::commands::leftovers {

void on_start(App& app);

}  // namespace desktop_lib::commands::leftovers
