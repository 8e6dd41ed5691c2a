#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// Where Codex keeps its files. Codex home is looked up anew on every call: tests and users move it.
namespace desktop_lib::commands::codex {

using Path = std::filesystem::path;

// What CODEX_HOME says, as it stands there; else ".codex" in the user's home folder. It may not
// exist yet. Fails with "无法定位用户主目录" when there is neither.
Path codex_dir();
// The same as Codex itself sees it, to whom an empty CODEX_HOME says nothing.
Path codex_own_dir();

// Where Codex, like other agents, finds the skills of the user's own: "~/.agents/skills". It may
// not exist. Fails when there is no home folder.
Path user_skills_root();

// Codex's current state database. Codex leaves older ones beside it.
Path state_db_path(const Path& codex_home);

// The folder in Codex home where Codex holds a lock for each thread that it has open, on
// "<id>.lock".
constexpr auto thread_locks = "thread-writer-locks";

// The list of models that Codex reads while Korvel serves it. It may not exist.
Path model_catalog_path();

// Some people keep Codex's files elsewhere and link to them. The link stays, the file behind it is
// edited. Fails when the link leads nowhere.
Path file_behind(const Path& path);

// What of a file's text belongs to the user and is lost with its last copy, such as a key. Empty
// when nothing does.
using OwnPart = std::string (*)(const std::string& text);

// Copies a file into a private folder that keeps ten different copies of each name: the newest, and
// of everything that is the user's own the oldest that holds it. Fine when there is no such file.
// Fails in full sentences.
void backup_file_in(const Path& folder, const Path& source, OwnPart own_part);
// The same for Codex's own files, into a folder in Codex home.
void backup_file(const Path& source, OwnPart own_part);

}  // namespace desktop_lib::commands::codex
