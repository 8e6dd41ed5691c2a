#pragma once

#include "bridge/commands.h"

// Notifications on the user's desktop, and the way from a click on one into the page.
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

// Records in the background whether the desktop shows notifications.
void on_start(App& app);

// Tells the user about something that happened, unless the main window shows it anyway. Only once
// for each kind and key. On the window's thread; doesn't wait and never fails.
void notify_local(App& app, const NotifyInput& input);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::local_notify
