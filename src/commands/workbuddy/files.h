#pragma once

#include "base/files.h"
#include "base/json/records.h"

// Reads and writes WorkBuddy's files, which WorkBuddy and the user change too. These functions
// block, and throw Failures that the user can read. A failed write leaves the file unchanged.
namespace desktop_lib::commands::workbuddy {

using files::Path;

struct Installation {
    bool installed = false;
    std::optional<Path> app_path;
    std::optional<std::string> version;
};
// Returns where WorkBuddy is installed. Knows only the places of the macOS application, so it
// usually finds nothing on Linux. Never fails.
Installation installation();

// Returns WorkBuddy's configuration folder: `requested`, or else `saved`, or else the one that an
// environment variable names, or else WorkBuddy's default. The folder may not exist.
Path directory(const std::optional<Path>& saved, const std::optional<Path>& requested);
// Returns the path if it is absolute and contains no "..". Otherwise throws a Failure.
Path checked_dir(Path path);

// Returns the file's content, or nothing if there is no file. Throws a Failure for links and large
// files.
std::optional<std::string> read_bytes(const Path& path);

// Locks the folder against other changes by Korvel, in this process and in others. Throws a Failure
// at once if the folder is already locked.
files::Lock lock_directory(const Path& folder);

// Replaces the file atomically.
void atomic(const Path& path, std::string_view bytes);
void write_json(const Path& path, const json::Value& value, json::Keys keys = json::Keys::as_given);

}  // namespace desktop_lib::commands::workbuddy
