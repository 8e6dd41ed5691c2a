#include "commands/zelvo/zelvo_store/notifications.h"

#include "base/times.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

constexpr std::string_view notification_query =
    "SELECT notification_id, device_id, event_type, opaque_thread_token, dedupe_key, state,"
    " attempts, available_at, created_at, updated_at FROM zelvo_notification_outbox";

bool is_event_type(std::string_view type) {
    return type == "approval_required" || type == "turn_completed" || type == "recoverable_error";
}

}  // namespace

NotificationTarget notification_target(const Store& store, const std::string& operation_id) {
    check_id("operationId", operation_id);
    StoreTransaction transaction(store, "开始解析通知目标事务失败");
    const auto [device_id, thread_id] = store.get<std::string, std::string>(
        "读取通知目标失败",
        "SELECT device_id, thread_id FROM zelvo_operations WHERE operation_id=?1", {operation_id});
    auto token = thread_token(store, device_id, thread_id);
    transaction.commit("提交通知目标事务失败");
    return {device_id, thread_id, std::move(token)};
}

NotificationRecord enqueue_notification(const Store& store, const EnqueueNotificationInput& input) {
    check_id("notificationId", input.notification_id);
    check_id("deviceId", input.device_id);
    check_id("threadToken", input.opaque_thread_token);
    check_id("dedupeKey", input.dedupe_key);
    if (!is_event_type(input.event_type)) throw Failure("通知类型非法");

    const auto now = times::now_ms();
    StoreTransaction transaction(store, "开始通知入队事务失败");
    store.run("持久化通知失败",
              "INSERT INTO zelvo_notification_outbox (notification_id, device_id, event_type,"
              " opaque_thread_token, dedupe_key, state, attempts, available_at, created_at,"
              " updated_at) VALUES (?1, ?2, ?3, ?4, ?5, 'pending', 0, ?6, ?6, ?6)"
              " ON CONFLICT(dedupe_key) DO NOTHING",
              {input.notification_id, input.device_id, input.event_type, input.opaque_thread_token,
               input.dedupe_key, now});
    auto notification = store.get<NotificationRecord>(
        "读取已入队通知失败", fmt::format("{} WHERE dedupe_key=?1", notification_query),
        {input.dedupe_key});
    transaction.commit("提交通知入队事务失败");
    return notification;
}

std::vector<NotificationRecord> claim_notifications(const Store& store,
                                                    std::optional<std::uint32_t> limit) {
    const auto now = times::now_ms();
    StoreTransaction transaction(store, "开始通知领取事务失败");
    const auto due = store.list<std::string>(
        {"准备通知领取查询失败", "读取待投递通知失败", "解码待投递通知失败"},
        "SELECT notification_id FROM zelvo_notification_outbox"
        " WHERE state IN ('pending', 'failed') AND available_at <= ?1"
        " ORDER BY available_at, created_at, notification_id LIMIT ?2",
        {now, std::clamp(limit.value_or(20), 1u, 50u)});
    std::vector<NotificationRecord> claimed;
    for (const auto& id : due) {
        store.run("标记通知投递中失败",
                  "UPDATE zelvo_notification_outbox SET state='sending', attempts=attempts+1,"
                  " updated_at=?2 WHERE notification_id=?1",
                  {id, now});
        claimed.push_back(store.get<NotificationRecord>(
            "读取已领取通知失败", fmt::format("{} WHERE notification_id=?1", notification_query),
            {id}));
    }
    transaction.commit("提交通知领取事务失败");
    return claimed;
}

void complete_notification(const Store& store, const std::string& notification_id) {
    check_id("notificationId", notification_id);
    const auto completed =
        store.run("完成通知投递失败",
                  "UPDATE zelvo_notification_outbox SET state='delivered', updated_at=?2"
                  " WHERE notification_id=?1 AND state IN ('sending', 'delivered')",
                  {notification_id, times::now_ms()});
    if (completed == 0) throw Failure("通知不存在或当前不可完成");
}

void fail_notification(const Store& store, const std::string& notification_id) {
    check_id("notificationId", notification_id);
    const auto attempts = store.get<std::int64_t>("读取通知重试次数失败",
                                                  "SELECT attempts FROM zelvo_notification_outbox"
                                                  " WHERE notification_id=?1 AND state='sending'",
                                                  {notification_id});
    const auto now = times::now_ms();
    const auto pause_ms = 1000 << std::clamp<std::int64_t>(attempts, 1, 8);
    store.run("安排通知重试失败",
              "UPDATE zelvo_notification_outbox SET state='failed', available_at=?2, updated_at=?3"
              " WHERE notification_id=?1 AND state='sending'",
              {notification_id, now + pause_ms, now});
}

}  // namespace desktop_lib::commands::zelvo_store
