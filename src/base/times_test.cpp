/*
 * Compares times and their texts with fixed results in both directions, and checks that impossible
 * or incomplete texts yield nothing. Results that depend on the local zone are made repeatable by
 * setting TZ through TestHome, and those that depend on the clock by a StoppedClock.
 */
#include "base/times.h"

#include <doctest/doctest.h>

#include "support/test_home.h"

using namespace korvel;
using namespace std::chrono_literals;

TEST_CASE("times are written and read as RFC 3339") {
    struct Case {
        times::ZonedTime time;
        std::string text;
    };
    // Nanoseconds count forward from the second, even before 1970: -1 s plus 999,999,999 ns is one
    // nanosecond before 1970. At -03:30, 23:59:59 UTC becomes 20:29:59.
    const Case cases[] = {
        {{1772863509, 120'000'000, 8 * 3600}, "2026-03-07T14:05:09.120+08:00"},
        {{0, 0, 0}, "1970-01-01T00:00:00+00:00"},
        {{-1, 999'999'999, -(3 * 3600 + 1800)}, "1969-12-31T20:29:59.999999999-03:30"},
        {{951'782'400, 1'000, 0}, "2000-02-29T00:00:00.000001+00:00"},
        {{-62'135'596'800, 0, 0}, "0001-01-01T00:00:00+00:00"},
    };
    for (const auto& [time, text] : cases) {
        CAPTURE(text);
        CHECK(times::to_rfc3339(time) == text);
        const auto parsed = times::parse_rfc3339(text);
        REQUIRE(parsed);
        CHECK(parsed->seconds == time.seconds);
        CHECK(parsed->nanoseconds == time.nanoseconds);
        CHECK(parsed->utc_offset_seconds == time.utc_offset_seconds);
    }
}

TEST_CASE("only real times are read") {
    const auto seconds = [](std::string_view text) {
        const auto time = times::parse_rfc3339(text);
        // A refused text gives -1, which can't be mistaken for the expected 90,000, one day and
        // one hour.
        return time ? time->seconds : -1;
    };
    CHECK(seconds("1970-01-02T01:00:00.1234567891234Z") == 90'000);
    CHECK(seconds("1970-01-02t01:00:00z") == 90'000);
    // The hour is the one at the time's own offset. In UTC, it is already 04:30 on the next day.
    CHECK(times::parse_rfc3339("2026-03-07T23:30:00-05:00")->hour() == 23);
    for (const auto* text :
         {"", "2026-03-07", "2026-03-07T14:05:09", "2026-02-29T00:00:00Z", "2026-03-07T24:00:00Z",
          "2026-03-07T14:05:09.Z", "2026-03-07T14:05:09Z ", "2026-03-07T14:05:09+0800",
          "2026-03-07T14:05:09+24:00", "+026-03-07T14:05:09Z"}) {
        CAPTURE(text);
        CHECK_FALSE(times::parse_rfc3339(text));
    }
}

TEST_CASE("the local date depends on the time zone") {
    TestHome home;
    // TZ counts the offset westwards, so "XYZ-14" is 14 hours east of UTC, and noon UTC is 02:00
    // on the next day.
    home.set("TZ", "XYZ-14");
    CHECK(times::to_rfc3339(times::local_time(43'200'000)) == "1970-01-02T02:00:00+14:00");
    CHECK(times::date_text(times::local_time(43'200'000).date()) == "1970-01-02");
    CHECK(times::date_text(times::utc_time(-1).date()) == "1969-12-31");
    CHECK(times::parse_date("2028-02-29") == std::chrono::year(2028) / 2 / 29);
    CHECK_FALSE(times::parse_date("2026-02-29"));
    CHECK_FALSE(times::parse_date("2026-2-9"));
}

TEST_CASE("a stopped clock moves both times only when told to") {
    times::StoppedClock clock(5'000);
    const auto start = times::steady_now();
    CHECK(times::now_ms() == 5'000);
    clock.advance(30min);
    CHECK(times::now_ms() == 1'805'000);
    CHECK(times::steady_now() - start == 30min);
}
