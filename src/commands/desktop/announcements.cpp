#include "commands/desktop/announcements.h"

#include "base/files.h"
#include "commands/desktop/local_notify.h"
#include "commands/network/network_proxy/network_proxy.h"
#include "commands/peer/presence.h"

namespace desktop_lib::commands::announcements {

using namespace std::chrono_literals;

namespace {

struct Announcements {
    std::vector<Announcement> items;

    static constexpr auto fields = std::tuple{json::required("items", &Announcements::items)};
};

// The ids of the announcements that the user was shown, the latest last. If there is no readable
// list, all current ones count as shown, because otherwise all old news would pop up at once.
using Shown = std::vector<std::string>;

std::filesystem::path shown_path(const App& app) {
    return app.folders().data / "notified-announcements-v2.json";
}

std::optional<Shown> read_shown(const App& app) {
    try {
        const auto text = files::read_if_exists(shown_path(app));
        return text ? std::optional(json::read<Shown>(*text)) : std::nullopt;
    } catch (const Failure&) {
        return std::nullopt;
    }
}

Task<void> check(App& app, const http::Client& client) {
    const auto auth = presence::auth_snapshot();
    if (!auth) co_return;
    const auto response = co_await client.fetch(
        {.url = auth->origin + "/api/announcements", .headers = auth->headers()}, 1 << 20);
    if (!response.ok()) co_return;
    const auto all = json::read<Announcements>(response.body).items;
    const auto fresh = co_await blocking([&] { return take_new(app, all); });
    for (const auto& item : fresh) {
        app.shell().post([&app, item] {
            local_notify::notify_local(app, {"announcement", item.title, item.body, item.id});
        });
    }
}

Task<void> check_regularly(App& app) {
    auto options = network_proxy::builder();
    options.timeout = 10s;
    const http::Client client(std::move(options));
    while (true) {
        co_await sleep_for(60s);
        try {
            co_await check(app, client);
        } catch (const Failure&) {
            // Ignore the failure: the next check may succeed.
        }
    }
}

}  // namespace

std::vector<Announcement> take_new(const App& app, const std::vector<Announcement>& all) {
    const auto known = read_shown(app);
    auto shown = known.value_or(Shown());
    std::vector<Announcement> fresh;
    for (const auto& item : all) {
        if (std::ranges::find(shown, item.id) == shown.end()) fresh.push_back(item);
    }
    if (known && fresh.empty()) return {};

    // Move the ids of all current announcements to the end, so that the limit below doesn't drop
    // them.
    const auto most_kept = std::max<std::size_t>(200, all.size());
    for (const auto& item : all) {
        std::erase(shown, item.id);
        shown.push_back(item.id);
    }
    if (shown.size() > most_kept) shown.erase(shown.begin(), shown.end() - most_kept);
    files::write_atomic(shown_path(app), json::to_text(shown));
    return known ? fresh : std::vector<Announcement>();
}

void on_start(App& app) {
    app.background().start(check_regularly(app));
}

}  // namespace desktop_lib::commands::announcements
