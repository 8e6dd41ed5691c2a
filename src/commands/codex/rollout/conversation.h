#pragma once

#include <set>

#include "base/json/outline.h"
#include "commands/codex/rollout/rollout_file.h"

// Codex goes on in a new file where an earlier message was edited or a conversation was forked. The
// first record of such a file tells in which other one the past lies, and how much of it still
// counts. Everything here only reads, never fails and blocks.
namespace desktop_lib::codex_rollout {

// The folders of this Codex home in which files of conversations can lie.
std::vector<std::filesystem::path> session_folders(const std::filesystem::path& codex_home);
// The threads that have files in this Codex home.
std::set<std::string> stored_threads(const std::filesystem::path& codex_home);
// The threads from which others were forked. Codex keeps them as long as those need their records.
std::set<std::string> forked_threads(const std::filesystem::path& codex_home);

// The files in which the conversation lies that this one ends, oldest first, as far as they are
// there.
std::vector<std::filesystem::path> files_of(const std::filesystem::path& rollout);
// Gives every record of the conversation that this file ends, from its beginning, but none that the
// user has taken back. Holds no more of it than one record.
Extent read_conversation(const std::filesystem::path& rollout,
                         const std::function<void(const json::Outline&)>& take,
                         LongRecords long_records = LongRecords::shorten);

}  // namespace desktop_lib::codex_rollout
