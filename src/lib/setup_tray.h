#pragma once

#include "lib/app.h"

namespace desktop_lib::setup_tray {

// On the main thread: brings the main window to the user, however it was put away.
void show_main_window(App& app);

}  // namespace desktop_lib::setup_tray
