#pragma once

#include "bridge/app.h"

// Shows the service's announcements as notifications, each once.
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

// Those of the service's announcements that the user hasn't seen, which count as seen from now on.
// All that are there at the first look are old news.
std::vector<Announcement> take_new(const App& app, const std::vector<Announcement>& all);

// Looks every minute, while the user is signed in.
void on_start(App& app);

}  // namespace desktop_lib::commands::announcements
