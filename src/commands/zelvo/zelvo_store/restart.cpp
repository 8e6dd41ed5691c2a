/*
 * Settles what the previous run left unfinished, in one transaction. Notifications caught in
 * sending go back to pending, and threads held by `zelvo` become unknown with a higher generation.
 * Each operation found running or waiting for approval then passes through `mark_indeterminate`,
 * which updates its row, timeline, approvals and queue barrier together.
 */
#include "commands/zelvo/zelvo_store/restart.h"

#include "base/times.h"
#include "commands/zelvo/zelvo_store/queue.h"
#include "commands/zelvo/zelvo_store/timeline.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

void mark_indeterminate(const Store& store, const std::string& operation_id,
                        const std::string& thread_id) {
    const auto now = times::now_ms();
    store.run("标记重启结果未知失败",
              "UPDATE zelvo_operations SET delivery_state='indeterminate',"
              " effect_state='possible', state='indeterminate', updated_at=?2"
              " WHERE operation_id=?1",
              {operation_id, now});

    // The event and the thread's cursor have to move together. If the cursor can't advance, the
    // exception skips the commit in `reconcile_after_restart`.
    TimelineEnd timeline(store, "读取重启 timeline cursor 失败", thread_id);
    const json::Object payload = {{"reasonCode", "desktop_restarted_while_effect_possible"}};
    timeline.add("写入重启结果未知事件失败", operation_id, "operation.indeterminate", payload, now);
    if (!timeline.advance("推进重启 timeline cursor 失败")) {
        throw Failure("重启恢复期间 timeline cursor 发生并发变化");
    }

    store.run("过期重启前待处理审批失败",
              "UPDATE zelvo_approvals SET state='expired', updated_at=?2"
              " WHERE operation_id=?1 AND state='pending'",
              {operation_id, now});
    set_queue_barrier(store, thread_id, operation_id, now);
}

}  // namespace

std::uint64_t reconcile_after_restart(const Store& store) {
    StoreTransaction transaction(store, "开始 Zelvo 重启恢复事务失败");
    const auto now = times::now_ms();
    store.run("恢复重启前在途通知失败",
              "UPDATE zelvo_notification_outbox SET state='pending', updated_at=?1"
              " WHERE state='sending'",
              {now});
    // `newest_thread_time` returns a time later than the stored ones even if the clock went back:
    // with 1000 stored and a clock at 900, it returns 1001.
    store.run("封闭重启前未释放的会话所有权失败",
              "UPDATE zelvo_threads SET owner='unknown', owner_generation=owner_generation+1,"
              " owner_reason_code='desktop_restarted_before_writer_release', updated_at=?1"
              " WHERE owner='zelvo'",
              {newest_thread_time(store)});
    // Read the whole list first, because the loop changes the `state` that this query filters by.
    const auto interrupted = store.list<std::string, std::string>(
        {"读取重启在途 operation 失败", "读取重启在途 operation 失败",
         "解码重启在途 operation 失败"},
        "SELECT operation_id, thread_id FROM zelvo_operations"
        " WHERE state IN ('running', 'waiting_approval')"
        " ORDER BY created_at, thread_id, accepted_seq");
    for (const auto& [operation_id, thread_id] : interrupted) {
        mark_indeterminate(store, operation_id, thread_id);
    }
    transaction.commit("提交 Zelvo 重启恢复失败");
    return interrupted.size();
}

}  // namespace desktop_lib::commands::zelvo_store
