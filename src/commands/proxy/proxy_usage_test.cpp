#include "commands/proxy/proxy_usage.h"

#include <doctest/doctest.h>

#include "base/times.h"
#include "support/test_home.h"

using namespace desktop_lib::commands::proxy_usage;
using namespace korvel;

namespace {

// A home folder. The clock stands at noon on the 10th of March.
struct Fixture {
    Fixture() { home.set("TZ", "UTC"); }

    void log(std::string_view date, std::string_view lines) const {
        home.write(fmt::format("logs/proxy-{}.jsonl", date), lines);
    }
    // Returns one line for each day: the date, "*" if the sums are final, and the sums in brackets.
    // These are upstream, label, model, hour, requests, failures and tokens.
    std::string sums() const {
        std::string text;
        for (const auto& [date, sealed, lines] : refresh(folders).days) {
            text += date.substr(5) + (sealed ? "*" : "");
            for (const auto& line : lines) {
                text += fmt::format(
                    " [{} {} {} {} | {} {} | {} {} {}]", line.upstream_id.value_or("-"),
                    line.upstream_label.value_or("-"), line.model.value_or("-"),
                    line.hour ? fmt::format("{}h", *line.hour) : "-", line.requests, line.failures,
                    line.input_tokens, line.cached_tokens, line.output_tokens);
            }
            text += "\n";
        }
        return text;
    }

    TestHome home;
    const desktop_lib::Folders folders{home.path(), home / "data", home / "cache", home / "logs"};
    times::StoppedClock clock{1'773'144'000'000};
};

}  // namespace

TEST_CASE("each line of the log counts once, under its upstream, model and hour") {
    Fixture test;
    CHECK(test.sums() == "");
    test.log("2026-03-10", R"(
{"ts":"2026-03-10T14:05:09.120+08:00","status":200,"model":"m","inputTokens":10,"cachedTokens":4,"tokensOut":3}
{"ts":"2026-03-10T14:59:00Z","status":200,"model":"m","inputTokens":1,"error":"cut","other":[]}
  {"ts":"yesterday","status":404,"upstreamId":"u","upstreamLabel":"Old"}
{"upstreamId":"u","upstreamLabel":"New","error":null}
{"upstreamId":"u","status":399}
{"model":"twice","model":"twice"}
{"model":"no UTF-8: )"
                           "\xff\"}\n{\"ts\":\"2026-03-10T15:00:00Z\"}\n{\"ts\":\"2026-03");
    test.home.write("logs/proxy-latest.jsonl", "{}\n");
    const auto expected =
        "03-10 [- - m 14h | 2 1 | 11 4 3] [u New - - | 3 1 | 0 0 0] [- - - 15h | 1 0 | 0 0 0]\n";
    CHECK(test.sums() == expected);
    CHECK(test.sums() == expected);
}

TEST_CASE("a day is counted until it is over and then outlasts its log") {
    Fixture test;
    test.log("2026-03-10", "{}\n");
    CHECK(test.sums() == "03-10 [- - - - | 1 0 | 0 0 0]\n");
    test.log("2026-03-10", "{}\n{}\n");
    test.clock.advance(std::chrono::hours(12));
    test.log("2026-03-11", "{}\n");
    const auto expected = "03-10* [- - - - | 2 0 | 0 0 0]\n03-11 [- - - - | 1 0 | 0 0 0]\n";
    CHECK(test.sums() == expected);
    test.log("2026-03-10", "{}\n");
    CHECK(test.sums() == expected);

    test.home.set("TZ", "UTC+10");
    test.log("2026-03-10", "{}\n{}\n{}\n");
    CHECK(test.sums().starts_with("03-10 [- - - - | 3 0 | 0 0 0]\n"));
    test.log("2026-03-10", "{}\n{}\n");
    test.clock.advance(std::chrono::hours(12));
    CHECK(test.sums() == expected);

    files::remove_file(test.home / "logs/proxy-2026-03-10.jsonl");
    CHECK(test.sums() == expected);
}

TEST_CASE("a clock that was ahead for weeks takes nothing from the day that comes again") {
    Fixture test;
    test.log("2026-03-10", "{}\n{}\n");
    test.clock.advance(std::chrono::days(30));
    CHECK(refresh(test.folders).sealed.contains("2026-03-10"));
    files::remove_file(test.home / "logs/proxy-2026-03-10.jsonl");
    test.clock.advance(-std::chrono::days(30));
    CHECK(test.sums() == "03-10* [- - - - | 2 0 | 0 0 0]\n");
    test.log("2026-03-10", "{}\n");
    CHECK(test.sums() == "03-10 [- - - - | 3 0 | 0 0 0]\n");
    CHECK(test.sums() == "03-10 [- - - - | 3 0 | 0 0 0]\n");
}

TEST_CASE("many names of models share a line") {
    Fixture test;
    std::string log;
    for (int i = 0; i < 2'003; ++i) log += fmt::format("{{\"model\":\"{}\"}}\n", i);
    test.log("2026-03-10", log + "{\"model\":\"7\"}\n");
    const auto lines = refresh(test.folders).days.at(0).lines;
    REQUIRE(lines.size() == 2'001);
    CHECK(lines[7].requests == 2);
    CHECK(lines[2'000].model == std::nullopt);
    CHECK(lines[2'000].requests == 3);
}

TEST_CASE("stored days are never lost to a damaged or unreadable file") {
    Fixture test;
    const auto store = [&](int days, int version) {
        std::string text;
        for (int i = 0; i < days; ++i) {
            const std::chrono::sys_days first = std::chrono::year(2024) / 1 / 1;
            text += fmt::format(R"({}{{"date":"{}","sealed":true,"lines":[]}})", i ? "," : "",
                                times::date_text(first + std::chrono::days(i)));
        }
        return fmt::format(R"({{"version":{},"days":[{}]}})", version, text);
    };
    test.home.write("data/proxy-usage-rollups.json", store(730, 7));
    test.log("2026-03-10", "{}\n");
    auto usage = refresh(test.folders);
    CHECK(usage.days.size() == 730);
    CHECK(usage.days.front().date == "2024-01-02");
    CHECK(test.home.read("data/proxy-usage-rollups.json").starts_with(R"({"version":7,"days":[)"));

    const auto damaged = store(3, 1).substr(0, 100);
    test.home.write("data/proxy-usage-rollups.json", damaged);
    CHECK(refresh(test.folders).days.size() == 1);
    std::set<std::string> contents;
    for (const auto& path : files::entries(test.folders.data)) contents.insert(files::read(path));
    CHECK(contents.size() == 2);
    CHECK(contents.contains(damaged));

    files::remove_tree(test.folders.data);
    files::make_folders(test.folders.data / "proxy-usage-rollups.json");
    CHECK_THROWS_WITH(refresh(test.folders), "无法访问应用数据目录");
}
