#pragma once

#include <filesystem>

// Where Codex keeps its files. Codex home is looked up anew on every call: tests and users move it.
namespace desktop_lib::commands::codex {

using Path = std::filesystem::path;

// What CODEX_HOME says, as it stands there; else ".codex" in the user's home folder. It may not
// exist yet. Fails with "无法定位用户主目录" when there is neither.
Path codex_dir();

// Codex's current state database. Codex leaves older ones beside it.
Path state_db_path(const Path& codex_home);

// The list of models that Codex reads while Korvel serves it. It may not exist.
Path model_catalog_path();

// Copies a file into a private folder that keeps the ten newest copies of each name. Fine when
// there is no such file. Fails in full sentences.
void backup_file_in(const Path& folder, const Path& source);
// The same for Codex's own files, into a folder in Codex home.
void backup_file(const Path& source);

}  // namespace desktop_lib::commands::codex
