/*
 * Keeps settings as JSON objects in memory and writes them to the disk on request. The store reads
 * a file when its name is first asked for and then hands out the same object. Changes reach the
 * disk with `save`. The store's lock guards the list of files, and each file has another for its
 * content.
 */
#include "shell/settings_store.h"

#include "base/files.h"
#include "base/log.h"

namespace korvel::shell {

namespace {

// Throws if the name could lead out of the settings folder, because pages choose the names.
void check_name(const std::string& name) {
    // The leading dot covers "..", and the slash also covers absolute paths, which would replace
    // the folder when joined to it.
    if (name.empty() || name.starts_with('.') || name.find('/') != std::string::npos) {
        throw Failure(fmt::format("{} is no name of a settings file", json::quoted(name)));
    }
}

json::Object read(const std::filesystem::path& path) {
    const auto text = files::read_if_exists(path);
    if (!text) return {};

    auto content = json::try_parse(*text);
    // Valid JSON such as "[1]" is set aside too, because it isn't an object.
    if (content && content->object()) return std::move(*content->object());
    // The call that moves the damaged file away is an argument of this log line, so the two can't
    // be removed separately.
    log_line("[settings] {} is damaged, it is now {}", path.filename().string(),
             files::set_aside(path).filename().string());
    return {};
}

}  // namespace

json::Value SettingsFile::get(std::string_view key) {
    return content_.with([&](const json::Object& content) {
        const auto* value = content.find(key);
        // Returns a copy, which stays valid when another thread changes the content. A stored null
        // looks like a missing key.
        return value ? *value : json::Value();
    });
}

void SettingsFile::set(std::string_view key, json::Value value) {
    content_.with([&](json::Object& content) { content.set(key, std::move(value)); });
}

bool SettingsFile::erase(std::string_view key) {
    return content_.with([&](json::Object& content) { return content.erase(key); });
}

void SettingsFile::save() {
    // Write while the lock is held, so that the last write has the newest content.
    content_.with([&](const json::Object& content) {
        try {
            files::make_folders(path_.parent_path());
            files::write_atomic(path_,
                                json::write(content, json::Keys::as_given, json::Layout::indented));
        } catch (const Failure& failure) {
            throw Failure(fmt::format("设置没有保存：{}", failure.message()));
        }
    });
}

SettingsFile& SettingsStore::file(const std::string& name) {
    return files_.with([&](auto& files) -> SettingsFile& {
        const auto known = files.find(name);
        if (known != files.end()) return known->second;
        check_name(name);
        const auto path = folder_ / name;
        // Reading under the lock keeps two threads from loading the same file twice. If `read`
        // throws, nothing is added and the next call tries again. The reference outlives the lock
        // because a map doesn't move its elements.
        return files.try_emplace(name, path, read(path)).first->second;
    });
}

}  // namespace korvel::shell
