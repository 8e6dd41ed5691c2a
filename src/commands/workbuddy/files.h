#pragma once

#include "base/files.h"
#include "base/json/records.h"

// WorkBuddy's own files, which it and the user change too. Everything here blocks and fails in full
// sentences; a failed write leaves the file as it was.
namespace desktop_lib::commands::workbuddy {

using files::Path;

struct Installation {
    bool installed = false;
    std::optional<Path> app_path;
    std::optional<std::string> version;
};
// Never fails.
Installation installation();

// WorkBuddy's configuration folder: the one asked for, else the saved one, else what the
// environment or WorkBuddy itself says. It may not exist.
Path directory(const std::optional<Path>& saved, const std::optional<Path>& requested);
// Gives the path back when it is one that may be chosen.
Path checked_dir(Path path);

// Nothing when there is no such file. Links and large files are refused.
std::optional<std::string> read_bytes(const Path& path);

// Keeps other changes of the folder away, in this process and in others. Fails at once when one is
// under way.
files::Lock lock_directory(const Path& folder);

// Replaces the file as a whole.
void atomic(const Path& path, std::string_view bytes);
void write_json(const Path& path, const json::Value& value, json::Keys keys = json::Keys::as_given);

}  // namespace desktop_lib::commands::workbuddy
