#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// Where Codex keeps its files. The folder for them, Codex home, is determined anew by every call,
// because users and tests can change it.
namespace desktop_lib::commands::codex {

using Path = std::filesystem::path;

// Returns CODEX_HOME unchanged if it is set, else ".codex" in the user's home folder. The folder
// may not exist yet. Throws a Failure with "无法定位用户主目录" if there is no home folder.
Path codex_dir();
// Like `codex_dir`, but ignores an empty CODEX_HOME, as Codex itself does.
Path effective_codex_dir();

// Returns "~/.agents/skills", where Codex and other agents look for the user's own skills. The
// folder may not exist. Throws a Failure if there is no home folder.
Path user_skills_root();

// Returns Codex's current state database. Codex leaves older databases beside it.
Path state_db_path(const Path& codex_home);

// A folder in Codex home. Codex locks "<id>.lock" there for each thread that it has open.
constexpr auto thread_locks = "thread-writer-locks";

// Returns the path of the list of models that Korvel writes for Codex. The file may not exist.
Path model_catalog_path();

// Returns the file to which a link leads, or `path` itself. Use this before replacing a file,
// because some users keep Codex's files elsewhere and link to them. Throws a Failure if the link is
// broken.
Path resolve_link(const Path& path);

// A function that returns the user's own part of a file's text, such as a key, or an empty text.
// Only a backup can restore that part.
using UserPart = std::string (*)(const std::string& text);

// Copies a file, if it exists, into a private folder. For each file name, the folder keeps ten
// different copies: the newest ones, and the oldest copy of each part that is the user's own.
// Throws a Failure with a message for the user.
void backup_file_in(const Path& folder, const Path& source, UserPart user_part);
// Like `backup_file_in`, with a folder in Codex home. For Codex's own files.
void backup_file(const Path& source, UserPart user_part);

}  // namespace desktop_lib::commands::codex
