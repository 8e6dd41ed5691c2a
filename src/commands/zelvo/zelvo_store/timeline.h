#pragma once

#include "commands/zelvo/zelvo_store/store.h"

// A timeline lists what happened in a thread. Its events are numbered from 1 without gaps, so that
// a phone can request the events that it lacks. If events have to be renumbered after damage to the
// database, the timeline gets a new "epoch", and phones request all events again.
namespace desktop_lib::commands::zelvo_store {

// Adds events to the end of a thread's timeline. Use it only within a `StoreTransaction`.
class TimelineEnd {
 public:
    TimelineEnd(const Store& store, std::string_view step, const std::string& thread_id);

    // Adds an event and returns its number.
    std::int64_t add(std::string_view step, const std::optional<std::string>& operation_id,
                     std::string_view kind, const json::Value& payload, std::int64_t now_ms);
    // Call this after adding events. Stores the number of the thread's last event. Returns false if
    // another caller has added events in the meantime.
    bool advance(std::string_view step, std::optional<std::string_view> thread_state = {});

    const std::string& epoch() const { return epoch_; }

 private:
    const Store& store_;
    const std::string& thread_id_;
    std::string epoch_;
    std::int64_t known_seq_, last_seq_;
};

struct TimelineRecord {
    std::string thread_id;
    std::string epoch;
    std::int64_t seq = 0;
    std::optional<std::string> operation_id;
    std::string kind;
    json::Value payload;
    std::int64_t created_at = 0;

    static constexpr auto fields = std::tuple{
        json::required("threadId", &TimelineRecord::thread_id),
        json::required("epoch", &TimelineRecord::epoch),
        json::required("seq", &TimelineRecord::seq),
        json::optional("operationId", &TimelineRecord::operation_id),
        json::required("kind", &TimelineRecord::kind),
        json::required("payload", &TimelineRecord::payload),
        json::required("createdAt", &TimelineRecord::created_at),
    };
};

// Reads a row with the columns thread_id, epoch, seq, operation_id, kind, payload_json, created_at.
TimelineRecord timeline_from_row(const sqlite::Row& row, std::string_view payload_step);

// ---- Commands

struct AppendTimelineInput {
    std::string thread_id;
    std::optional<std::string> operation_id;
    std::string kind;
    json::Value payload;

    static constexpr auto fields = std::tuple{
        json::required("threadId", &AppendTimelineInput::thread_id),
        json::optional("operationId", &AppendTimelineInput::operation_id),
        json::required("kind", &AppendTimelineInput::kind),
        json::required("payload", &AppendTimelineInput::payload),
    };
};
TimelineRecord append_timeline_event(const Store& store, const AppendTimelineInput& input);

// Returns the operation's first event of this kind.
std::optional<TimelineRecord> timeline_event_for_operation(const Store& store,
                                                           const std::string& operation_id,
                                                           const std::string& kind);

}  // namespace desktop_lib::commands::zelvo_store
