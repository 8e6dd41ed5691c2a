#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <set>
#include <string>

#include "base/json/outline.h"

// Codex goes on in a new file where an earlier message was edited or a conversation was forked. The
// first record of such a file tells in which other one the past lies, and how much of it still
// counts. Everything here only reads, never fails and blocks.
namespace desktop_lib::codex_rollout {

// What the name of a rollout file tells: "rollout-2026-03-07T14-05-09-<thread>.jsonl", and for
// every later part of the thread "…-<thread>_<part>.jsonl".
struct RolloutName {
    std::string thread_id;
    std::string part_id;  // of a thread's first file the thread's own
};
// Nothing for other files. A compressed one, ".jsonl.zst", counts too.
std::optional<RolloutName> name_of_rollout(std::string_view file_name);

// Where the file lies now: Codex compresses what has rested for long, and still calls it by its old
// name.
std::filesystem::path stored_rollout(const std::filesystem::path& rollout);
// Makes a compressed file what it was, so that it can be changed. Unlike the others here it writes,
// and throws when it can't: then the compressed one stays.
void unpack(const std::filesystem::path& rollout);

// What the first record of the file says about its session, an object; null when it can't be read.
json::Value session_facts(const std::filesystem::path& rollout);

// The threads that have files in this Codex home.
std::set<std::string> stored_threads(const std::filesystem::path& codex_home);
// The threads from which others were forked. Codex keeps them as long as those need their records.
std::set<std::string> forked_threads(const std::filesystem::path& codex_home);

// How much of a conversation could be read.
enum class Extent {
    whole,
    shortened,   // all that was said, without the content of a large file or picture
    incomplete,  // a file is missing, or something that was said is too long
};

// Gives every record of the conversation that this file ends, from its beginning, but none that the
// user has taken back. Holds no more of it than one record; of one above 4 MiB the longest strings
// become empty.
Extent read_conversation(const std::filesystem::path& rollout,
                         const std::function<void(const json::Outline&)>& take);

}  // namespace desktop_lib::codex_rollout
