#pragma once

#include "commands/zelvo/zelvo_store/states.h"
#include "commands/zelvo/zelvo_store/store.h"

// Notifications for phones. They are stored until they are delivered.
namespace desktop_lib::commands::zelvo_store {

struct NotificationRecord {
    std::string notification_id;
    std::string device_id;
    std::string event_type;
    std::string opaque_thread_token;
    std::string dedupe_key;
    Stored<NotificationState> state;
    std::int64_t attempts = 0;
    std::int64_t available_at = 0;  // The notification isn't sent before this time.
    std::int64_t created_at = 0, updated_at = 0;

    static constexpr auto fields = std::tuple{
        json::required("notificationId", &NotificationRecord::notification_id),
        json::required("deviceId", &NotificationRecord::device_id),
        json::required("eventType", &NotificationRecord::event_type),
        json::required("opaqueThreadToken", &NotificationRecord::opaque_thread_token),
        json::required("dedupeKey", &NotificationRecord::dedupe_key),
        json::required("state", &NotificationRecord::state),
        json::required("attempts", &NotificationRecord::attempts),
        json::required("availableAt", &NotificationRecord::available_at),
        json::required("createdAt", &NotificationRecord::created_at),
        json::required("updatedAt", &NotificationRecord::updated_at),
    };
};

// The device that is notified about an operation, and the token that stands for the thread in the
// notification.
struct NotificationTarget {
    static constexpr std::string_view contract_name = "ZelvoNotificationTarget";

    std::string phone_device_id;
    std::string thread_id;
    std::string opaque_thread_token;

    static constexpr auto fields = std::tuple{
        json::required("phoneDeviceId", &NotificationTarget::phone_device_id),
        json::required("threadId", &NotificationTarget::thread_id),
        json::required("opaqueThreadToken", &NotificationTarget::opaque_thread_token),
    };
};
NotificationTarget notification_target(const Store& store, const std::string& operation_id);

struct EnqueueNotificationInput {
    std::string notification_id;
    std::string device_id;
    std::string event_type;
    std::string opaque_thread_token;
    std::string dedupe_key;

    static constexpr auto fields = std::tuple{
        json::required("notificationId", &EnqueueNotificationInput::notification_id),
        json::required("deviceId", &EnqueueNotificationInput::device_id),
        json::required("eventType", &EnqueueNotificationInput::event_type),
        json::required("opaqueThreadToken", &EnqueueNotificationInput::opaque_thread_token),
        json::required("dedupeKey", &EnqueueNotificationInput::dedupe_key),
    };
};
// Stores a notification, unless there already is one with the same `dedupe_key`. Returns the stored
// notification.
NotificationRecord enqueue_notification(const Store& store, const EnqueueNotificationInput& input);

// Returns notifications that are due, the oldest first, and marks them as being sent. The caller
// has to send them.
std::vector<NotificationRecord> claim_notifications(const Store& store,
                                                    std::optional<std::uint32_t> limit);
void complete_notification(const Store& store, const std::string& notification_id);
// Schedules another attempt. The pause before it grows with the number of attempts.
void fail_notification(const Store& store, const std::string& notification_id);

}  // namespace desktop_lib::commands::zelvo_store
