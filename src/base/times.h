#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

// The current time, and times as text.
//
// Use `steady_now` for time limits, pauses and ages, because it isn't affected when the system's
// time is changed. `now_ms` returns milliseconds since 1970 in UTC, for times that are stored.
namespace korvel::times {

std::int64_t now_ms();

using Steady = std::chrono::steady_clock::time_point;
Steady steady_now();

// A point in time, together with the time zone's difference from UTC.
struct ZonedTime {
    std::int64_t seconds = 0;    // Since 1970, in UTC.
    int nanoseconds = 0;         // Within the second.
    int utc_offset_seconds = 0;  // Positive east of Greenwich.

    std::chrono::year_month_day date() const;
    int hour() const;
};

ZonedTime utc_now();
ZonedTime local_now();
ZonedTime utc_time(std::int64_t ms);
ZonedTime local_time(std::int64_t ms);

// Writes the time as in RFC 3339, with a numeric offset ("+00:00" for UTC). The fraction has 0, 3,
// 6 or 9 digits, as few as are needed: "2026-03-07T14:05:09.120+08:00".
std::string to_rfc3339(const ZonedTime& time);
// Accepts any offset, also "Z", and any number of digits in the fraction.
std::optional<ZonedTime> parse_rfc3339(std::string_view text);

// Returns the date as "2026-03-07". Names of log files contain it, so that they sort by date.
std::string date_text(const std::chrono::year_month_day& date);
// Returns nothing for a date that doesn't exist, such as "2026-02-30".
std::optional<std::chrono::year_month_day> parse_date(std::string_view text);

// For tests. While a StoppedClock exists, `now_ms` and `steady_now` stand still, and only `advance`
// moves them.
class StoppedClock {
 public:
    explicit StoppedClock(std::int64_t now_ms = 1'772'863'509'120);
    StoppedClock(const StoppedClock&) = delete;
    ~StoppedClock();

    void advance(std::chrono::nanoseconds duration);
};

// Lets a timer wait for a StoppedClock instead of the real time. Calls `reached` with 0 once the
// clock has been advanced by `duration`. If the clock is destroyed earlier, calls `reached` with
// the time that is left. If there is no StoppedClock, returns false and never calls `reached`.
bool wait_on_stopped_clock(std::chrono::nanoseconds duration,
                           std::function<void(std::chrono::nanoseconds left)> reached);

}  // namespace korvel::times
