#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "base/guarded.h"
#include "base/json/json.h"

namespace korvel::shell {

// One settings file, a JSON object. Callable from any thread.
class SettingsFile {
 public:
    SettingsFile(std::filesystem::path path, json::Object content)
        : path_(std::move(path)), content_(std::move(content)) {}

    // Returns null if there is no such key.
    json::Value get(std::string_view key);
    // These two change only the content in memory, not the file.
    void set(std::string_view key, json::Value value);
    bool erase(std::string_view key);

    // Writes the file. If that fails, the new values stay in memory.
    void save();

 private:
    const std::filesystem::path path_;
    Guarded<json::Object> content_;
};

// All settings files. Each file is read once and then shared by the whole process: pages and native
// code change the same "settings.json". Callable from any thread.
class SettingsStore {
 public:
    explicit SettingsStore(std::filesystem::path folder) : folder_(std::move(folder)) {}

    // Returns the settings file with this name. Throws a Failure if it can't be read. If it doesn't
    // hold a JSON object, it is kept under another name, and the settings start empty.
    SettingsFile& file(const std::string& name);

    // Returns the path of any file in the settings folder. An absolute path is returned unchanged.
    std::filesystem::path path_of(const std::string& name) const { return folder_ / name; }

 private:
    const std::filesystem::path folder_;
    Guarded<std::map<std::string, SettingsFile>> files_;
};

}  // namespace korvel::shell
