#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// Finds Codex's files. Most are in Codex's own home folder ("Codex home"). Every call determines
// that folder again, so that tests can change it.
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

// Returns the path of Codex's current state database. Codex leaves older databases beside it.
Path state_db_path(const Path& codex_home);

// The folder with Codex's configuration for all users of this computer.
constexpr auto shared_config_folder = "/etc/codex";

// The name of a folder in Codex home. For each thread that Codex has open, it locks the file
// "<id>.lock" in this folder.
constexpr auto thread_locks = "thread-writer-locks";

// Returns the path of the list of models that Korvel writes for Codex. The file may not exist.
Path model_catalog_path();

// If `path` is a link, returns the file to which it leads, otherwise `path` itself. Use this before
// replacing a file, because some users keep Codex's files elsewhere and link to them. Throws a
// Failure if the link is broken.
Path resolve_link(const Path& path);

// A function that returns the part of a file's text that only the user can have written, such as an
// API key, or an empty text. If that part gets lost, only a backup can restore it.
using UserPart = std::string (*)(const std::string& text);

// Copies a file, if it exists, into a private folder. For each file name, the folder keeps at most
// ten different copies. If there are more, it first deletes copies for which `user_part` returns an
// empty text, or the same text as for an older copy. Throws a Failure with a message for the user.
void backup_file_in(const Path& folder, const Path& source, UserPart user_part);
// Like `backup_file_in`, with the folder ".korvel-backups" in Codex home.
void backup_file(const Path& source, UserPart user_part);

}  // namespace desktop_lib::commands::codex
