#include "shell/launch_at_login.h"

#include "base/files.h"
#include "base/text.h"
#include "shell/desktop_entry.h"

namespace korvel::shell::launch_at_login {

namespace {

constexpr std::string_view command_key = "Exec=", arguments = " --autostart";

files::Path entry_path(const Application& application) {
    return desktop_entry::user_folder("XDG_CONFIG_HOME", ".config") / "autostart" /
           desktop_entry::file_name(application);
}

// Returns whether the line is the command that `enable` writes, with any path. Otherwise, the user
// has changed it, for example to set a proxy.
bool is_unchanged_command(std::string_view line) {
    if (!line.starts_with(command_key) || !line.ends_with(arguments)) return false;
    line.remove_prefix(command_key.size());
    line.remove_suffix(arguments.size());
    return desktop_entry::is_quoted_path(line);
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
    files::write_atomic(path, desktop_entry::text(application, arguments));
}

void disable(const Application& application) {
    files::remove_file(entry_path(application));
}

void renew(const Application& application) {
    if (!is_enabled(application)) return;
    auto entry = files::read(entry_path(application));
    const auto lines = text::split(entry, "\n");
    const auto line = std::ranges::find_if(lines, is_unchanged_command);
    const auto command =
        fmt::format("{}{}{}", command_key, desktop_entry::quoted_program(), arguments);
    if (line == lines.end() || *line == command) return;
    entry.replace(line->data() - entry.data(), line->size(), command);
    files::write_atomic(entry_path(application), entry);
}

}  // namespace korvel::shell::launch_at_login
