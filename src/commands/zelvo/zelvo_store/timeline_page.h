#pragma once

#include "commands/zelvo/zelvo_codex/threads.h"
#include "commands/zelvo/zelvo_store/timeline.h"

// Timelines for phones: page by page, and without the paths of local files.
namespace desktop_lib::commands::zelvo_store {

struct TimelinePageInput {
    std::string thread_id;
    // The epoch and number of the last event that the reader already has.
    std::optional<std::string> epoch;
    std::int64_t after_seq = 0;
    std::optional<std::uint32_t> limit;
    std::optional<std::uint64_t> max_bytes;

    static constexpr auto fields = std::tuple{
        json::required("threadId", &TimelinePageInput::thread_id),
        json::optional("epoch", &TimelinePageInput::epoch),
        json::defaulted("afterSeq", &TimelinePageInput::after_seq),
        json::optional("limit", &TimelinePageInput::limit),
        json::optional("maxBytes", &TimelinePageInput::max_bytes),
    };
};

// Whether the page continues after the reader's last event (`ok`) or starts again from the first
// event.
enum class TimelineVerdict { ok, gap, epoch_changed };
constexpr auto json_names(TimelineVerdict) {
    return std::array{json::named("ok", TimelineVerdict::ok),
                      json::named("gap", TimelineVerdict::gap),
                      json::named("epoch_changed", TimelineVerdict::epoch_changed)};
}

struct TimelinePage {
    std::string thread_id;
    std::string epoch;
    TimelineVerdict verdict = TimelineVerdict::ok;
    std::int64_t start_seq = 0, end_seq = 0;
    std::vector<TimelineRecord> events;
    bool has_newer = false;

    static constexpr auto fields = std::tuple{
        json::required("threadId", &TimelinePage::thread_id),
        json::required("epoch", &TimelinePage::epoch),
        json::required("verdict", &TimelinePage::verdict),
        json::required("startSeq", &TimelinePage::start_seq),
        json::required("endSeq", &TimelinePage::end_seq),
        json::required("events", &TimelinePage::events),
        json::required("hasNewer", &TimelinePage::has_newer),
    };
};
// Returns a page of events. Instead of the paths of local files, the events contain handles, by
// which phones can request the files. If the thread doesn't belong to these projects, the paths are
// removed without a replacement.
TimelinePage timeline_page(const Store& store, const TimelinePageInput& input,
                           const zelvo_codex::Projects& projects);

}  // namespace desktop_lib::commands::zelvo_store
