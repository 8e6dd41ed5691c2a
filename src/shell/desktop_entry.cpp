/*
 * Builds the desktop entry that starts this program and installs it with its icon in the user's
 * data folder. `install` gets the opening lines from `text` and adds the keys that only the menu
 * entry needs, while `user_folder` decides where both files go. The quoting rules have two sides:
 * `quoted` writes a path as one word, and `is_quoted_path` recognises such a word, so a change to
 * one must be matched in the other.
 */
#include "shell/desktop_entry.h"

#include "base/files.h"
#include "base/paths.h"
#include "base/program.h"

namespace korvel::shell::desktop_entry {

namespace {

// Returns the path as a quoted word for the command in a desktop entry. Backslashes are escaped
// twice, because the desktop first unescapes the whole line, then the word.
std::string quoted(const std::string& path) {
    // A path such as `/opt/a$b 50%` becomes `"/opt/a\\$b 50%%"`. The blank needs no escape inside
    // quotes, and a single percent sign would start a field code such as `%f`.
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

void write_if_new(const files::Path& path, std::string_view content) {
    // An unchanged file keeps its modification time, so repeated calls don't look like changes to
    // programs that watch these folders.
    if (files::read_if_exists(path) == content) return;
    files::make_folders(path.parent_path());
    files::write_atomic(path, content);
}

}  // namespace

std::string quoted_program() {
    return quoted(program_path());
}

bool is_quoted_path(std::string_view text) {
    if (text.size() < 2 || !text.starts_with('"') || !text.ends_with('"')) return false;
    // A quote inside the path follows a backslash. Any other quote ends the first of several words.
    for (auto at = text.find('"', 1); at < text.size() - 1; at = text.find('"', at + 1)) {
        if (text[at - 1] != '\\') return false;
    }
    return true;
}

std::string text(const Application& application, std::string_view arguments) {
    return fmt::format(
        "[Desktop Entry]\n"
        "Type=Application\n"
        "Name={}\n"
        "Exec={}{}\n",
        application.name, quoted_program(), arguments);
}

std::string file_name(const Application& application) {
    return application.identifier + ".desktop";
}

files::Path user_folder(const char* variable, const char* usual) {
    const auto* folder = std::getenv(variable);
    // An unset, empty or relative value falls through to the usual folder in the home, so the
    // variable counts only if it holds an absolute path.
    if (folder && *folder == '/') return folder;
    const auto home = paths::home_folder();
    if (!home) throw Failure("无法定位用户主目录");
    return *home / usual;
}

files::Path picture_path(const std::string& identifier) {
    return user_folder("XDG_DATA_HOME", ".local/share") / "icons/hicolor/256x256/apps" /
           (identifier + ".png");
}

void install(const Application& application, std::string_view picture) {
    const auto folder = user_folder("XDG_DATA_HOME", ".local/share");
    write_if_new(picture_path(application.identifier), picture);
    // `text` ends with a line break and opens just one group, so the keys appended here belong to
    // `[Desktop Entry]` too. The icon is given by the identifier alone, which has to equal the
    // picture's file name without `.png`.
    write_if_new(folder / "applications" / file_name(application),
                 text(application, "") + fmt::format("Icon={}\n"
                                                     "StartupWMClass={}\n"
                                                     "SingleMainWindow=true\n"
                                                     "Categories=Development;\n",
                                                     application.identifier, application.name));
}

}  // namespace korvel::shell::desktop_entry
