#pragma once

#include "bridge/commands.h"

// Shows notifications on the user's desktop. A click on a notification opens Korvel's window at the
// view that the notification is about.
namespace desktop_lib::commands::local_notify {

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

// Logs in the background whether the desktop can show notifications.
void on_start(App& app);

// Shows a notification, but only once for each kind and `dedupe_key`. While the user is looking at
// the main window, only announcements appear. Call this on the window's thread. It doesn't wait and
// never fails.
void notify_local(App& app, const NotifyInput& input);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::local_notify
