/*
 * Finds WorkBuddy's installation and configuration folder, and reads and replaces files there. The
 * default folder name comes from a product file inside the application that `installation` finds,
 * so `directory` depends on that search only when no path was requested, saved or set in the
 * environment. Reads, locks and writes first pass through `safe_regular`. `write_json` turns a
 * value into text and hands it to `atomic`, which does the replacing. Nothing here takes the lock
 * by itself, so a caller that reads, changes and writes must hold the result of `lock_directory`
 * throughout.
 */
#include "commands/workbuddy/files.h"

#include "base/paths.h"
#include "base/text.h"

namespace desktop_lib::commands::workbuddy {

namespace {

// 4 MiB, the limit for one file, which is read into memory as a whole.
constexpr std::size_t most_bytes = 4 << 20;

// Refuses everything but a regular file, because a link could lead anywhere.
void safe_regular(const Path& path) {
    // A missing file passes, since `info` is then empty. So the first write of a new file is
    // possible.
    const auto info = or_fail("无法访问 WorkBuddy 配置文件，请检查目录权限。",
                              [&] { return files::info(path, files::Links::refuse); });
    if (info && !info->is_file()) throw Failure("配置文件不是普通文件，请核对目录后重试。");
}

// Returns WorkBuddy's version from its Info.plist. Searches the text instead of parsing the XML.
std::optional<std::string> version_in(std::string_view properties) {
    // The order of the marks matters: the first `<string>` after the key holds its value.
    // `<key>CFBundleShortVersionString</key><string>1.2.3</string>` gives "1.2.3".
    for (const std::string_view mark : {"<key>CFBundleShortVersionString</key>", "<string>"}) {
        const auto found = properties.find(mark);
        if (found == properties.npos) return std::nullopt;
        properties.remove_prefix(found + mark.size());
    }
    const auto end = properties.find("</string>");
    if (end == properties.npos) return std::nullopt;
    return std::string(text::trim(properties.substr(0, end)));
}

// Returns the name of WorkBuddy's configuration folder, which depends on the edition.
std::string folder_name() {
    constexpr auto usual = ".workbuddy";
    const auto found = installation();
    if (!found.app_path) return usual;
    std::optional<std::string> product;
    try {
        product =
            read_bytes(*found.app_path / "Contents/Resources/app.asar.unpacked/cli/product.json");
    } catch (const Failure&) {
        // An unreadable product file only costs the special name, so the search for the folder
        // goes on with the usual one.
        return usual;
    }
    const auto value = product ? json::try_parse(*product) : std::nullopt;
    const auto* name = value ? (*value)["dataFolderName"].string() : nullptr;
    // The name is appended to the home folder, so it must be a single path component. "a/b" or
    // ".." would lead to another place and gives the usual name instead.
    const bool usable = name && !name->empty() && name->find_first_of("/\\") == name->npos &&
                        *name != "." && *name != "..";
    return usable ? *name : usual;
}

}  // namespace

Installation installation() {
    std::vector<Path> candidates{"/Applications/WorkBuddy.app"};
    const auto home = paths::home_folder();
    if (home) candidates.push_back(*home / "Applications/WorkBuddy.app");
    for (const auto& path : candidates) {
        // With an error code, `exists` doesn't throw. A path that can't be examined counts as not
        // found, and the next candidate is tried.
        std::error_code error;
        if (!std::filesystem::exists(path, error)) continue;
        Installation found{.installed = true, .app_path = path};
        try {
            const auto properties = files::read(path / "Contents/Info.plist", most_bytes);
            if (text::is_valid_utf8(properties)) found.version = version_in(properties);
        } catch (const Failure&) {
            // Ignore the failure: WorkBuddy is installed, even if its version is unknown.
        }
        return found;
    }
    return {};
}

Path checked_dir(Path path) {
    // Compares whole components: "/a/../b" is refused, but "/a/b..c" is accepted.
    const bool climbs = std::ranges::any_of(path, [](const auto& part) { return part == ".."; });
    if (!path.is_absolute() || climbs) throw Failure("请选择绝对路径的 WorkBuddy 配置目录。");
    return path;
}

Path directory(const std::optional<Path>& saved, const std::optional<Path>& requested) {
    if (requested) return checked_dir(*requested);
    if (saved) return *saved;
    for (const auto* variable : {"WORKBUDDY_CONFIG_DIR", "CODEBUDDY_CONFIG_DIR"}) {
        const auto* value = std::getenv(variable);
        // A variable that is set but empty counts as unset.
        if (value && *value) return checked_dir(value);
    }
    const auto name = folder_name();
    const auto home = paths::home_folder();
    if (!home) throw Failure("无法确定用户目录。");
    return *home / name;
}

std::optional<std::string> read_bytes(const Path& path) {
    safe_regular(path);
    try {
        const auto info = files::info(path);
        if (!info) return std::nullopt;
        // The limit is passed on to the read as well, because the file may grow after its size was
        // checked.
        if (info->size <= most_bytes) return files::read(path, most_bytes, files::Links::refuse);
    } catch (const Failure&) {
        throw Failure("无法读取 WorkBuddy 配置，请检查目录权限。");
    }
    // Stands outside the `try`, or else the handler would replace this message with the one about
    // permissions.
    throw Failure("配置文件过大，未进行修改。");
}

files::Lock lock_directory(const Path& folder) {
    using namespace std::chrono_literals;
    const auto path = folder / ".korvel-workbuddy.lock";
    safe_regular(path);
    // Waits 0 ms, so a second operation fails at once instead of blocking its thread.
    auto lock = or_fail("无法锁定配置目录，请检查权限。",
                        [&] { return files::Lock::take(path, 0ms, files::Links::refuse); });
    if (!lock) throw Failure("另一项接入操作正在进行，请稍后重试。");
    return std::move(*lock);
}

void atomic(const Path& path, std::string_view bytes) {
    safe_regular(path);
    if (path.parent_path().empty()) throw Failure("无法确定配置目录。");
    std::optional<files::Replacement> replacement;
    // Names the step that is under way. It must change before each step, because the handler
    // reports whatever it holds at that moment.
    const char* problem = "无法创建配置临时文件，请检查磁盘空间与目录权限。";
    try {
        replacement.emplace(path);
        problem = "无法保存配置，请检查磁盘空间。";
        replacement->write(bytes);
        // Flush before the commit, so that the new content is written out before it takes the old
        // file's place.
        replacement->flush();
        problem = "无法替换配置文件，请检查目录权限。";
        replacement->commit();
    } catch (const Failure&) {
        throw Failure(problem);
    }
}

void write_json(const Path& path, const json::Value& value, json::Keys keys) {
    const auto text = json::write(value, keys, json::Layout::indented) + "\n";
    // Checked before `atomic`, so invalid text never reaches the file.
    if (!text::is_valid_utf8(text)) throw Failure("无法生成 WorkBuddy 配置。");
    atomic(path, text);
}

}  // namespace desktop_lib::commands::workbuddy
