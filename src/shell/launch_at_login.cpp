#include "shell/launch_at_login.h"

#include "base/files.h"
#include "base/paths.h"
#include "base/program.h"

namespace korvel::shell::launch_at_login {

namespace {

files::Path entry_path(const Application& application) {
    const auto entry = files::Path("autostart") / (application.identifier + ".desktop");
    const auto* folder = std::getenv("XDG_CONFIG_HOME");
    if (folder && *folder == '/') return folder / entry;

    const auto home = paths::home_folder();
    if (!home) throw Failure("无法定位用户主目录");
    return *home / ".config" / entry;
}

// As a quoted word of an entry's command. The entry itself undoes one more level of backslashes.
std::string quoted(const std::string& path) {
    std::string word = "\"";
    for (const auto letter : path) {
        if (letter == '\\') {
            word += R"(\\\\)";
        } else if (letter == '"' || letter == '`' || letter == '$') {
            word += std::string(R"(\\)") + letter;
        } else if (letter == '%') {
            word += "%%";
        } else {
            word += letter;
        }
    }
    return word + '"';
}

}  // namespace

bool is_enabled(const Application& application) {
    const auto entry = files::read_if_exists(entry_path(application));
    // Desktops switch an entry off by these lines and leave the file.
    return entry && !entry->contains("Hidden=true") &&
           !entry->contains("X-GNOME-Autostart-enabled=false");
}

void enable(const Application& application) {
    const auto path = entry_path(application);
    files::make_folders(path.parent_path());
    files::write_atomic(path, fmt::format("[Desktop Entry]\n"
                                          "Type=Application\n"
                                          "Name={}\n"
                                          "Exec={} --autostart\n",
                                          application.name, quoted(program_path())));
}

void disable(const Application& application) {
    files::remove_file(entry_path(application));
}

}  // namespace korvel::shell::launch_at_login
