#include "commands/peer/p2p/upgrade_watch.h"

#include <doctest/doctest.h>

#include "application/application.h"
#include "base/times.h"
#include "shell/headless/headless_shell.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace desktop_lib::commands::p2p;
using namespace std::chrono_literals;
using telemetry::PathKind;

TEST_CASE("pages hear when a connection has moved to a direct path, or where it has stayed") {
    const TestHome home;
    const auto folders = application_folders();
    Guarded<std::vector<LinkEvent>> events;
    shell::HeadlessShell shell(
        application_context(folders),
        [&](std::string_view, const std::string& payload, const auto&) {
            events.with([&](auto& events) { events.push_back(json::read<LinkEvent>(payload)); });
        });
    App app(shell, folders);

    struct Case {
        PathKind first, later;  // `later` applies from the fourth read on.
        LinkStage stage;
        bool reported;
    };
    const Case cases[] = {
        {PathKind::relay, PathKind::direct, LinkStage::upgraded, false},
        {PathKind::relay, PathKind::relay, LinkStage::settled, true},
        {PathKind::unknown, PathKind::unknown, LinkStage::settled, false},
    };
    for (const auto& [first, later, stage, reported] : cases) {
        CAPTURE(json::to_text(stage));
        times::StoppedClock clock;
        const auto start = times::steady_now();
        const auto read_link = [first, later, reads = std::make_shared<int>(0)] {
            return std::optional<telemetry::LinkSnapshot>(
                {.path = ++*reads > 3 ? later : first, .rtt_ms = 7});
        };
        auto watch = Runtime::shared().start(watch_upgrade(app, "phone", read_link, 12));
        while (!watch.wait(1ms)) clock.advance(100ms);

        const auto emitted = events.copy();
        REQUIRE(emitted.size() == 1);
        CHECK(emitted[0].stage == stage);
        CHECK(emitted[0].path == later);
        CHECK(emitted[0].connect_ms == 12);
        CHECK(emitted[0].upgraded_to_direct_ms.has_value() == (stage == LinkStage::upgraded));
        CHECK(emitted[0].report.has_value() == reported);
        CHECK(times::steady_now() - start >= (stage == LinkStage::upgraded ? 4s : 30s));
        events.with([](auto& events) { events.clear(); });
    }

    times::StoppedClock clock;
    auto watch =
        Runtime::shared().start(watch_upgrade(app, "phone", [] { return std::nullopt; }, 12));
    while (!watch.wait(1ms)) clock.advance(100ms);
    CHECK(events.copy().empty());
}
