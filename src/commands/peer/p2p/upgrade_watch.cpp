#include "commands/peer/p2p/upgrade_watch.h"

#include "base/times.h"

namespace desktop_lib::commands::p2p {

using namespace std::chrono_literals;

Task<void> watch_upgrade(App& app, std::string peer, ReadLink read_link, std::uint64_t connect_ms) {
    const auto start = times::steady_now();
    while (true) {
        co_await sleep_for(1s);
        const auto link = read_link();
        if (!link) co_return;
        const auto passed =
            std::chrono::duration_cast<std::chrono::milliseconds>(times::steady_now() - start);
        LinkEvent event{.peer = peer,
                        .stage = LinkStage::settled,
                        .path = link->path,
                        .connect_ms = connect_ms,
                        .rtt_ms = link->rtt_ms};
        if (link->path == telemetry::PathKind::direct) {
            event.stage = LinkStage::upgraded;
            event.upgraded_to_direct_ms = passed.count();
        } else if (passed >= 30s) {
            if (link->path == telemetry::PathKind::relay) {
                event.report = {.ok = true,
                                .path = link->path,
                                .connect_ms = connect_ms,
                                .profile = current_profile()};
            }
        } else {
            continue;
        }
        app.emit(link_event, event);
        co_return;
    }
}

}  // namespace desktop_lib::commands::p2p
