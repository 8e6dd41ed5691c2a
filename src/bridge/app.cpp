#include "bridge/app.h"

#include "base/paths.h"
#include "deployment.h"

namespace desktop_lib {

Folders application_folders() {
    const auto home = paths::home_folder();
    if (!home) throw Failure("无法定位用户主目录");

    // Keep these folders' names, though they are those of macOS: existing installations have their
    // data here.
    const auto library = *home / "Library";
    return {
        .home = *home,
        .data = library / "Application Support" / deployment::identifier,
        .cache = library / "Caches" / deployment::identifier,
        .logs = library / "Logs" / deployment::identifier,
    };
}

void show_main_window(App& app) {
    auto* main = app.shell().window("main");
    if (!main) return;
    main->show();
    main->unminimise();
    main->focus();
}

}  // namespace desktop_lib
