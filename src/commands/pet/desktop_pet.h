#pragma once

#include "bridge/app.h"

namespace desktop_lib::commands::desktop_pet {

// Whether the user has switched the pet on. Fails when the settings can't be read.
bool enabled(App& app);

}  // namespace desktop_lib::commands::desktop_pet
