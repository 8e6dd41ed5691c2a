/*
 * Finds the newest start or end of a turn by reading a rollout file backwards in chunks and
 * joining each line from its parts. Every completed line goes through parse_line, and the first
 * one that yields an event ends the search. So the cost depends on how far that record is from the
 * file's end, not on the file's length. Failures to access a file become empty results here.
 */
#include "commands/codex/rollout/lifecycle.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/json/outline.h"
#include "base/times.h"

namespace desktop_lib::codex_rollout {

namespace {

constexpr std::uint64_t chunk_size = 64 << 10;
// Longer lines of a rollout file are skipped, because they contain messages or results of tools,
// not the start or end of a turn.
constexpr std::size_t longest_line = 256 << 10;

std::optional<RolloutKind> kind_of(const json::Outline& line) {
    const auto type = line.string({"payload", "type"}).value_or("");
    if (type == "task_started") return RolloutKind::task_started;
    if (type == "turn_aborted") return RolloutKind::task_aborted;
    if (type != "task_complete") return {};
    const auto error = line.value({"payload", "error"});
    // A missing error and one that is null both count as success.
    return error && !error->is_null() ? RolloutKind::task_failed : RolloutKind::task_completed;
}

}  // namespace

std::string hash_thread_id(std::string_view thread_id) {
    return crypto::sha256_hex(thread_id).substr(0, 8);
}

std::optional<RolloutEvent> parse_line(std::string_view line, const std::string& thread_id) {
    const auto outline = json::Outline::of(line);
    if (!outline || outline->string({"type"}) != "event_msg") return {};
    const auto kind = kind_of(*outline);
    const auto time = times::parse_rfc3339(outline->string({"timestamp"}).value_or(""));
    // Without a valid time there is no event, so the backward search goes on to older lines.
    if (!kind || !time) return {};
    // Cuts off fractions of a millisecond: 12 s and 345,678,901 ns become 12,345 ms.
    return RolloutEvent{
        .kind = *kind,
        .thread_id = thread_id,
        .thread_hash = hash_thread_id(thread_id),
        .turn_id = outline->string({"payload", "turn_id"}),
        .at_ms = time->seconds * 1000 + time->nanoseconds / 1'000'000,
    };
}

namespace {

std::optional<RolloutEvent> last_event_of(const files::Reader& file, std::uint64_t length,
                                          const std::string& thread_id) {
    // The part of the current line that was read so far. The file is read backwards, so the end of
    // a line is read first.
    std::string line;
    // Once set, further parts of this line aren't collected, which limits the memory used.
    bool too_long = false;
    const auto parsed = [&] {
        auto event = too_long ? std::nullopt : parse_line(line, thread_id);
        line.clear();
        too_long = false;
        return event;
    };

    // With 150,000 bytes, the chunks start at 84,464, then 18,928, then 0.
    for (auto start = length; start > 0;) {
        const auto size = std::min(start, chunk_size);
        start -= size;
        const auto chunk = file.read(start, size);
        std::string_view rest = chunk;
        while (true) {
            const auto line_feed = rest.rfind('\n');
            const auto part = rest.substr(line_feed + 1);  // All of `rest` if it has no line feed.
            too_long = too_long || part.size() + line.size() > longest_line;
            if (!too_long) line.insert(0, part);
            // The line begins in an earlier chunk, so its part is kept for the next round.
            if (line_feed == rest.npos) break;
            if (auto event = parsed()) return event;
            rest = rest.substr(0, line_feed);
        }
    }
    // No line feed precedes the file's first line, so it is still unparsed here.
    return parsed();
}

}  // namespace

std::optional<LatestLifecycle> latest_lifecycle_event(const std::filesystem::path& file,
                                                      const std::string& thread_id) {
    try {
        const files::Reader reader(file);
        // Taken once, so the returned length matches what was searched even if Codex appends
        // records meanwhile.
        const auto length = reader.size();
        return LatestLifecycle{length, last_event_of(reader, length, thread_id)};
    } catch (const Failure&) {
        return {};
    }
}

std::optional<std::int64_t> modified_ms(const std::filesystem::path& file) {
    try {
        const auto info = files::info(file);
        if (!info || info->modified_ns < 0) return {};
        return info->modified_ns / 1'000'000;
    } catch (const Failure&) {
        return {};
    }
}

}  // namespace desktop_lib::codex_rollout
