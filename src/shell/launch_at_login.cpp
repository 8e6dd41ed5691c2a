#include "shell/launch_at_login.h"

#include "base/files.h"
#include "shell/desktop_entry.h"

namespace korvel::shell::launch_at_login {

namespace {

files::Path entry_path(const Application& application) {
    return desktop_entry::user_folder("XDG_CONFIG_HOME", ".config") / "autostart" /
           desktop_entry::file_name(application);
}

}  // namespace

bool is_enabled(const Application& application) {
    const auto entry = files::read_if_exists(entry_path(application));
    // Desktops turn off launch at login by adding one of these lines to the autostart file, without
    // deleting the file.
    return entry && !entry->contains("Hidden=true") &&
           !entry->contains("X-GNOME-Autostart-enabled=false");
}

void enable(const Application& application) {
    const auto path = entry_path(application);
    files::make_folders(path.parent_path());
    files::write_atomic(path, desktop_entry::text(application, " --autostart"));
}

void disable(const Application& application) {
    files::remove_file(entry_path(application));
}

void renew(const Application& application) {
    if (!is_enabled(application)) return;
    const auto entry = files::read(entry_path(application));
    if (!entry.contains(desktop_entry::quoted_program())) enable(application);
}

}  // namespace korvel::shell::launch_at_login
