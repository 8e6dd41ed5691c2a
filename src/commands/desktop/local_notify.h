#pragma once

#include "bridge/commands.h"

// Notifications on the user's desktop, and the way from a click on one into the page.
namespace desktop_lib::commands::local_notify {

enum class NotificationView { overview, announcement, zelvo, recharge, plans, team };
constexpr auto json_names(NotificationView) {
    return std::array{
        json::named("overview", NotificationView::overview),
        json::named("announcement", NotificationView::announcement),
        json::named("zelvo", NotificationView::zelvo),
        json::named("recharge", NotificationView::recharge),
        json::named("plans", NotificationView::plans),
        json::named("team", NotificationView::team),
    };
}

struct TargetFields {
    NotificationView view;
    std::optional<std::string> workspace_id;  // Of a team, and there required.

    static constexpr auto fields = std::tuple{
        json::required("view", &TargetFields::view),
        json::left_out("workspaceId", &TargetFields::workspace_id),
    };
};
// What the page shows after a click.
struct NotificationTarget : TargetFields {
    static NotificationTarget from_json(const json::Value& value);
};

struct NotifyInput {
    std::string kind;
    std::string title;
    std::string body;
    std::optional<std::string> dedupe_key;

    static constexpr auto fields = std::tuple{
        json::required("kind", &NotifyInput::kind),
        json::required("title", &NotifyInput::title),
        json::required("body", &NotifyInput::body),
        json::defaulted("dedupeKey", &NotifyInput::dedupe_key),
    };
};

// Records in the background whether the desktop shows notifications.
void on_start(App& app);

// Tells the user about something that happened, unless the main window shows it anyway. Only once
// for each kind and key. On the window's thread; doesn't wait and never fails.
void notify_local(App& app, const NotifyInput& input);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::local_notify
