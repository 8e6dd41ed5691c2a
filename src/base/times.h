#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

// The two clocks, and times as text.
//
// Limits, pauses and ages use the steady clock, which no change of the system's time touches. Data
// carries milliseconds since 1970 in UTC.
namespace korvel::times {

std::int64_t now_ms();

using Steady = std::chrono::steady_clock::time_point;
Steady steady_now();

// A point in time as the clocks at one place show it.
struct ZonedTime {
    std::int64_t seconds = 0;    // since 1970, UTC
    int nanoseconds = 0;         // of the second
    int utc_offset_seconds = 0;  // what the place's clocks are ahead of UTC

    std::chrono::year_month_day date() const;
    int hour() const;
};

ZonedTime utc_now();
ZonedTime local_now();
ZonedTime utc_time(std::int64_t ms);
ZonedTime local_time(std::int64_t ms);

// RFC 3339 with a numeric offset, UTC as "+00:00". The fraction has 0, 3, 6 or 9 digits, as few as
// show it exactly: "2026-03-07T14:05:09.120+08:00".
std::string to_rfc3339(const ZonedTime& time);
// Takes any offset, "Z" too, and any number of fraction digits.
std::optional<ZonedTime> parse_rfc3339(std::string_view text);

// "2026-03-07", the names of daily files. They sort as the days do.
std::string date_text(const std::chrono::year_month_day& date);
// Nothing for a day that the calendar doesn't have.
std::optional<std::chrono::year_month_day> parse_date(std::string_view text);

// While it lives, both clocks stand still and move only when told to. For tests.
class StoppedClock {
 public:
    explicit StoppedClock(std::int64_t now_ms = 1'772'863'509'120);
    StoppedClock(const StoppedClock&) = delete;
    ~StoppedClock();

    void advance(std::chrono::nanoseconds duration);
};

// For what waits by a timer: while a StoppedClock lives, `reached` is called once it has been moved
// on that far, or at its end with the time that is left. False when the clocks run as usual.
bool wait_on_stopped_clock(std::chrono::nanoseconds duration,
                           std::function<void(std::chrono::nanoseconds left)> reached);

}  // namespace korvel::times
