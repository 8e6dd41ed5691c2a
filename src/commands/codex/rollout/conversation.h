#pragma once

#include <set>

#include "base/json/outline.h"
#include "commands/codex/rollout/rollout_file.h"

// Reads threads that consist of several rollout files. When the user edits an earlier message or
// forks a thread, Codex begins a new file. Its first record names the file with the earlier
// records, and says how many of them still count. These functions block, only read the files and
// never throw.
namespace desktop_lib::codex_rollout {

// Returns the folders in Codex's home folder that can contain rollout files.
std::vector<std::filesystem::path> session_folders(const std::filesystem::path& codex_home);
// Returns the ids of all threads that have rollout files.
std::set<std::string> stored_threads(const std::filesystem::path& codex_home);
// Returns the ids of all threads that were forked. Codex can't delete these while a fork needs
// their records.
std::set<std::string> forked_threads(const std::filesystem::path& codex_home);

// Returns all files of the thread whose newest file is `rollout`, oldest first. If one is missing,
// leaves out the older ones, too.
std::vector<std::filesystem::path> files_of(const std::filesystem::path& rollout);
// Calls `take` with every record of the thread whose newest file is `rollout`, oldest first, but
// not with records that the user has rolled back. Keeps only one record in memory.
Extent read_conversation(const std::filesystem::path& rollout,
                         const std::function<void(const json::Outline&)>& take,
                         LongRecords long_records = LongRecords::shorten);

}  // namespace desktop_lib::codex_rollout
