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

    // Null when there is no such key.
    json::Value get(std::string_view key);
    // These change the memory only.
    void set(std::string_view key, json::Value value);
    bool erase(std::string_view key);

    // Writes the file. When that fails, the memory keeps the new values.
    void save();

 private:
    const std::filesystem::path path_;
    Guarded<json::Object> content_;
};

// All settings files, each read once and then shared by everybody in the process: pages and native
// code change the same "settings.json". Callable from any thread.
class SettingsStore {
 public:
    explicit SettingsStore(std::filesystem::path folder) : folder_(std::move(folder)) {}

    // Fails when the file can't be read. One that holds no JSON object is kept under another name,
    // and the settings begin empty.
    SettingsFile& file(const std::string& name);

    // Of any file in the same folder. A whole path stays as it is.
    std::filesystem::path path_of(const std::string& name) const { return folder_ / name; }

 private:
    const std::filesystem::path folder_;
    Guarded<std::map<std::string, SettingsFile>> files_;
};

}  // namespace korvel::shell
