#include "commands/zelvo/zelvo_store/timeline.h"

#include "base/times.h"

namespace desktop_lib::commands::zelvo_store {

TimelineRecord timeline_from_row(const sqlite::Row& row, std::string_view payload_step) {
    TimelineRecord event{row.get<std::string>(0), row.get<std::string>(1), row.get<std::int64_t>(2),
                         row.get<std::optional<std::string>>(3), row.get<std::string>(4)};
    const auto payload = row.get<std::string>(5);
    event.created_at = row.get<std::int64_t>(6);
    event.payload = parse_stored(payload_step, payload);
    return event;
}

TimelineEnd::TimelineEnd(const Store& store, std::string_view step, const std::string& thread_id)
    : store_(store), thread_id_(thread_id) {
    std::tie(epoch_, known_seq_) = store.get<std::string, std::int64_t>(
        step, "SELECT epoch, last_seq FROM zelvo_threads WHERE thread_id=?1", {thread_id});
    last_seq_ = known_seq_;
}

std::int64_t TimelineEnd::add(std::string_view step, const std::optional<std::string>& operation_id,
                              std::string_view kind, const json::Value& payload,
                              std::int64_t now_ms) {
    ++last_seq_;
    store_.run(step,
               "INSERT INTO zelvo_timeline_events"
               " (thread_id, epoch, seq, operation_id, kind, payload_json, created_at)"
               " VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7)",
               {thread_id_, epoch_, last_seq_, operation_id, kind,
                json::write(payload, json::Keys::sorted), now_ms});
    return last_seq_;
}

bool TimelineEnd::advance(std::string_view step, std::optional<std::string_view> thread_state) {
    return store_.run(step,
                      "UPDATE zelvo_threads SET last_seq=?2, updated_at=?3,"
                      " state=COALESCE(?6, state) WHERE thread_id=?1 AND epoch=?4 AND last_seq=?5",
                      {thread_id_, last_seq_, newest_thread_time(store_), epoch_, known_seq_,
                       thread_state}) == 1;
}

TimelineRecord append_timeline_event(const Store& store, const AppendTimelineInput& input) {
    check_id("threadId", input.thread_id);
    check_id("timeline kind", input.kind);
    if (!input.payload.object()) throw Failure("timeline payload 必须是对象");

    StoreTransaction transaction(store, "开始 timeline 事务失败");
    TimelineEnd end(store, "thread 不存在或读取失败", input.thread_id);
    const auto now = times::now_ms();
    const auto seq =
        end.add("写入 timeline event 失败", input.operation_id, input.kind, input.payload, now);
    end.advance("推进 timeline cursor 失败");
    transaction.commit("提交 timeline event 失败");
    // The database stores payloads with sorted keys. Sort them here too, so that the returned event
    // is the same as the stored one.
    auto payload = json::parse(json::write(input.payload, json::Keys::sorted));
    return {input.thread_id, end.epoch(),        seq, input.operation_id,
            input.kind,      std::move(payload), now};
}

std::optional<TimelineRecord> timeline_event_for_operation(const Store& store,
                                                           const std::string& operation_id,
                                                           const std::string& kind) {
    check_id("operationId", operation_id);
    if (kind.empty() || kind.size() > 128) throw Failure("timeline kind 非法");
    constexpr auto step = "读取 operation timeline event 失败";
    // The database has no index for finding the events of an operation. So search only the
    // operation's thread first, where its events nearly always are, then all threads.
    constexpr std::array places = {
        "AND thread_id=(SELECT thread_id FROM zelvo_operations WHERE operation_id=?1)", ""};
    std::optional<TimelineRecord> event;
    for (const auto* place : places) {
        store.each({step, step, step},
                   fmt::format("SELECT thread_id, epoch, seq, operation_id, kind, payload_json,"
                               " created_at FROM zelvo_timeline_events"
                               " WHERE operation_id=?1 AND kind=?2 {} ORDER BY seq ASC LIMIT 1",
                               place),
                   {operation_id, kind}, [&](const sqlite::Row& row) {
                       event = timeline_from_row(row, "operation timeline payload 已损坏");
                   });
        if (event) break;
    }
    return event;
}

}  // namespace desktop_lib::commands::zelvo_store
