/*
 * Runs the request log in a temporary home under a stopped clock, then compares the names in its
 * folder and the exact text of the log. The files are read only after the log function has been
 * destroyed, because the queued lines are sure to be on disk only then. The first test keeps one
 * set of expected names and edits it as days come and go, so its steps build on each other and
 * can't be reordered.
 */
#include "commands/proxy/codex_proxy_log.h"

#include <doctest/doctest.h>

#include "base/times.h"
#include "support/full_disk.h"
#include "support/test_home.h"

using namespace desktop_lib::commands;
using namespace korvel;

namespace {

// A set makes the comparison independent of the order in which the folder lists its entries.
std::set<std::string> names_in(const files::Path& folder) {
    std::set<std::string> names;
    for (const auto& path : files::entries(folder)) names.insert(path.filename());
    return names;
}

}  // namespace

TEST_CASE("finished requests stand in the log of their day, old days go once they are counted") {
    TestHome home;
    home.set("TZ", "CST-8");
    const desktop_lib::Folders folders{home.path(), home / "data", home / "cache", home / "logs"};
    // The eight days up to the 7th of March begin on the 28th of February, so the 27th is the
    // first to go. The last two names don't have the form of a dated log and stay throughout.
    std::set<std::string> names{"proxy-2026-02-28.jsonl", "proxy-2026-02-27.jsonl",
                                "proxy-2026-02-27.jsonl.bak", "proxy-notes.jsonl"};
    for (const auto& name : names) home.write("logs/" + name, "{}\n");
    // The log of this day is a folder, so the usage statistics can't include it, and it isn't
    // deleted. Other old logs are deleted all the same.
    files::make_folders(home / "logs/proxy-2026-02-26.jsonl");
    names.insert("proxy-2026-02-26.jsonl");
    times::StoppedClock clock;  // The 7th of March.
    const auto log_requests = [&](std::initializer_list<std::uint64_t> ids) {
        // The only copy of the function dies with each call of log_requests, so the lines are
        // written when the call returns.
        const auto log = codex_proxy_log::start(folders);
        for (const auto id : ids) {
            log({.id = id,
                 .kind = codex_http_proxy::ProxyEventKind::end,
                 .phase = codex_http_proxy::ProxyPhase::receiving,
                 .method = "POST",
                 .path = "/v1/x",
                 .bytes_in = 9,
                 .asset_bytes_after = 1,
                 .status = 502,
                 .gw_ms = 12,
                 .error = std::string(5'000, 'e'),
                 .failure = codex_http_proxy::ProxyFailure::net_dns});
        }
    };
    const auto line = [](int id) {
        return fmt::format(
            R"({{"ts":"2026-03-07T14:05:09.120+08:00","id":{},"method":"POST","path":"/v1/x",)"
            R"("status":502,"bytesIn":9,"bytesSent":null,"bytesOut":null,"encoding":null,)"
            R"("images":null,"files":null,"assetBytes":null,"gwMs":12,"ttfbMs":null,"durMs":null,)"
            R"("uploadMs":null,"tokensOut":null,"inputTokens":null,"cachedTokens":null,)"
            R"("threadHash":null,"requestId":null,"upstreamRequestId":null,"error":"{}",)"
            R"("failure":"net_dns"}})"
            "\n",
            id, std::string(5'000, 'e'));
    };

    // More than 10,000 bytes, so a rewritten copy can't fit into the 8,000 that the disk has left.
    const auto sums = fmt::format(R"({{"days":[{{"date":"{}","sealed":true,"lines":[]}}]}})",
                                  std::string(10'000, '1'));
    home.write("data/proxy-usage-rollups.json", sums);
    {
        // The disk has room for one line of the log, but neither for a second line nor for new
        // usage statistics.
        const FullDisk full(8'000);
        log_requests({1, 2});
    }
    names.insert("proxy-2026-03-07.jsonl");
    // A line takes more than 5,000 bytes, so two need over 10,000. The second is missing as a
    // whole, with no torn piece of it in the file.
    CHECK(home.read("logs/proxy-2026-03-07.jsonl") == line(1));
    CHECK(home.read("data/proxy-usage-rollups.json") == sums);
    // The log of the 27th of February is still there, because its requests couldn't be added to
    // the statistics.
    CHECK(names_in(folders.logs) == names);

    log_requests({3});
    names.erase("proxy-2026-02-27.jsonl");
    CHECK(home.read("logs/proxy-2026-03-07.jsonl") == line(1) + line(3));
    CHECK(names_in(folders.logs) == names);

    // 14:05 plus ten hours is 00:05 on the 8th, which starts a new file and moves the first kept
    // day to the 1st of March.
    clock.advance(std::chrono::hours(10));
    log_requests({4});
    names.erase("proxy-2026-02-28.jsonl");
    names.insert("proxy-2026-03-08.jsonl");
    CHECK(names_in(folders.logs) == names);
}

TEST_CASE("the log goes on when its folder was deleted") {
    TestHome home;
    const times::StoppedClock clock;
    auto log = codex_proxy_log::start({home.path(), home / "data", home / "cache", home / "logs"});
    files::remove_tree(home / "logs");
    log({.id = 1, .kind = codex_http_proxy::ProxyEventKind::end});
    // Destroys the only copy of the function, which waits until the line is written.
    log = {};
    CHECK(home.read("logs/proxy-2026-03-07.jsonl").contains(R"("id":1,)"));
}
