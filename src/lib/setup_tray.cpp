/*
 * Shows, restores and focuses the main window; does nothing if there is none.
 */
#include "lib/setup_tray.h"

namespace desktop_lib::setup_tray {

void show_main_window(App& app) {
    auto* main = app.shell().window("main");
    if (!main) return;
    main->show();
    main->unminimise();
    main->focus();
}

}  // namespace desktop_lib::setup_tray
