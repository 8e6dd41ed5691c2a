#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "base/json/json.h"

// The rollout files, in which Codex keeps its threads: one JSON record on each line. A thread can
// have several files.
namespace desktop_lib::codex_rollout {

// The ids in a rollout file's name: "rollout-2026-03-07T14-05-09-<thread>.jsonl" for a thread's
// first file, "…-<thread>_<part>.jsonl" for each later one.
struct RolloutName {
    std::string thread_id;
    std::string part_id;  // In a thread's first file, the thread's id.
};
// Returns nothing for other files. Also accepts compressed files, which end in ".jsonl.zst".
std::optional<RolloutName> name_of_rollout(std::string_view file_name);

// Returns the path of the file as it is on the disk. Codex compresses files after about a week
// without changes, but its database still names the uncompressed one.
std::filesystem::path stored_rollout(const std::filesystem::path& rollout);
// Returns the path without ".zst".
std::filesystem::path unpacked_name(std::filesystem::path rollout);
// Decompresses the file if necessary, so that it can be changed. Returns false if the file is
// damaged, and throws if it can't be decompressed for another reason, such as a full disk. In both
// cases, the compressed file stays.
bool unpack(const std::filesystem::path& rollout);

// How much of a thread could be read.
enum class Extent {
    whole,
    shortened,   // All messages, but not the content of a large file or picture.
    incomplete,  // A file is missing or damaged, or a message is too long.
};
// What to do with records of more than 4 MiB. `shorten` empties their longest strings, which is
// enough for showing a thread.
enum class LongRecords { shorten, keep };
// Calls `take` with the text of each record until it returns false. Also reads compressed files.
// Never throws.
Extent read_records(const std::filesystem::path& rollout,
                    const std::function<bool(std::string_view)>& take,
                    LongRecords long_records = LongRecords::shorten);

// Returns what the file's first record says about the thread, as an object, or null if it can't be
// read.
json::Value thread_facts(const std::filesystem::path& rollout);

}  // namespace desktop_lib::codex_rollout
