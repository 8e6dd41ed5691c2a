#pragma once

#include "bridge/app.h"

// Fetches announcements to users from Korvel's account service, and shows each of them once as a
// desktop notification.
namespace desktop_lib::commands::announcements {

struct Announcement {
    std::string id;
    std::string title;
    std::string body;

    static constexpr auto fields = std::tuple{
        json::required("id", &Announcement::id),
        json::required("title", &Announcement::title),
        json::required("body", &Announcement::body),
    };
};

// Returns the announcements that the user hasn't been shown, and remembers all of them as shown. At
// the first call, all of them count as old, so none is returned.
std::vector<Announcement> take_new(const App& app, const std::vector<Announcement>& all);

// Checks for new announcements every minute, while the user is signed in.
void on_start(App& app);

}  // namespace desktop_lib::commands::announcements
