#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "base/json/json.h"

// One of the files in which Codex keeps conversations: a record, in JSON, on each line. A
// conversation can have several.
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
// That old name.
std::filesystem::path unpacked_name(std::filesystem::path rollout);
// Makes a compressed file what it was, so that it can be changed. False when it is damaged; throws
// when there is no room, for instance. Then the compressed one stays.
bool unpack(const std::filesystem::path& rollout);

// How much could be read.
enum class Extent {
    whole,
    shortened,   // all that was said, without the content of a large file or picture
    incomplete,  // a file is missing, or something that was said is too long
};
// Who only shows a conversation needs no more than 4 MiB of a record: where it is shortened, its
// longest strings are empty.
enum class LongRecords { shorten, keep };
// Gives the text of one record after the other, whether the file is compressed or not, until `take`
// wants no more. Never fails.
Extent read_records(const std::filesystem::path& rollout,
                    const std::function<bool(std::string_view)>& take,
                    LongRecords long_records = LongRecords::shorten);

// What the first record says about the file's session, an object; null when it can't be read.
json::Value session_facts(const std::filesystem::path& rollout);

}  // namespace desktop_lib::codex_rollout
