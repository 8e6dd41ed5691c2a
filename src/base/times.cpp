/*
 * Reads the clocks, converts between counts since 1970 and times with an offset, and reads and
 * writes the RFC 3339 form. A ZonedTime keeps its seconds in UTC; the offset matters only when a
 * date, an hour or a text is derived from it. The current time comes from unix_ns() and
 * steady_now(), which a StoppedClock replaces for tests. While it exists, wait_on_stopped_clock()
 * collects callbacks, and advance() or the clock's destructor calls them.
 */
#include "base/times.h"

#include <ctime>

#include "base/guarded.h"

namespace korvel::times {

using namespace std::chrono;

namespace {

constexpr std::int64_t day_seconds = 86'400;

// In tests, a StoppedClock replaces the system's clocks with these times. They are only used while
// `clock_stopped` is true.
std::atomic<bool> clock_stopped = false;
std::atomic<std::int64_t> stopped_unix_ns = 0;
std::atomic<std::int64_t> stopped_steady_ns = 0;

// A callback that waits for a moment on the stopped steady clock. It is told how much time is
// left: nothing if the moment has come, or the rest if the StoppedClock ends earlier.
struct Waiting {
    std::int64_t until_steady_ns;
    std::function<void(nanoseconds left)> reached;
};
Guarded<std::vector<Waiting>>& waiting_for_stopped_clock() {
    // Never deleted, so it can still be used while static objects are destroyed at the program's
    // end.
    static auto* waiting = new Guarded<std::vector<Waiting>>;
    return *waiting;
}

std::int64_t unix_ns() {
    if (clock_stopped) return stopped_unix_ns;
    return duration_cast<nanoseconds>(system_clock::now().time_since_epoch()).count();
}

// Returns the offset that applies at the given moment, since summer time changes it. If the system
// can't convert the time, it counts as UTC.
int local_offset(std::int64_t seconds) {
    const auto time = static_cast<std::time_t>(seconds);
    std::tm local{};
    if (!localtime_r(&time, &local)) return 0;
    return static_cast<int>(local.tm_gmtoff);
}

ZonedTime utc_from(std::int64_t count, std::int64_t per_second) {
    auto seconds = count / per_second, rest = count % per_second;
    // Division rounds towards zero, so times before 1970 leave a negative rest. For -1 ms, 0
    // seconds and -1 become -1 second and 999, which keeps the nanoseconds between 0 and
    // 999,999,999.
    if (rest < 0) --seconds, rest += per_second;
    return {seconds, static_cast<int>(rest * (1'000'000'000 / per_second)), 0};
}

ZonedTime at_local_offset(ZonedTime time) {
    // Only the offset changes; the seconds still count in UTC.
    time.utc_offset_seconds = local_offset(time.seconds);
    return time;
}

// Reads a text of a fixed form from left to right. After the first mismatch, nothing matches any
// more.
class Reader {
 public:
    explicit Reader(std::string_view text) : rest_(text) {}

    // Takes exactly `count` digits. A mismatch gives 0, which can't be told from a real zero, so
    // callers must ask read_all() before they use any value.
    int digits(std::size_t count) {
        if (rest_.size() < count) return mismatch();
        int value = 0;
        for (const auto digit : rest_.substr(0, count)) {
            if (digit < '0' || digit > '9') return mismatch();
            value = value * 10 + (digit - '0');
        }
        rest_.remove_prefix(count);
        return value;
    }
    char one_of(std::string_view characters) {
        if (rest_.empty() || !characters.contains(rest_.front())) return mismatch(), '\0';
        const auto character = rest_.front();
        rest_.remove_prefix(1);
        return character;
    }
    bool next_is_digit() const { return !rest_.empty() && rest_[0] >= '0' && rest_[0] <= '9'; }
    bool next_is(char character) const { return rest_.starts_with(character); }
    bool read_all() const { return matches_ && rest_.empty(); }

 private:
    int mismatch() {
        matches_ = false;
        // With nothing left to read, all further reads fail and next_is_digit() is false, which
        // also ends loops that depend on it.
        rest_ = {};
        return 0;
    }

    std::string_view rest_;
    bool matches_ = true;
};

// Checks only the form. A date such as 2023-02-30 gets through, so callers must also ask
// date.ok().
year_month_day read_date(Reader& reader) {
    const auto year = reader.digits(4);
    reader.one_of("-");
    const unsigned month = reader.digits(2);
    reader.one_of("-");
    const unsigned day = reader.digits(2);
    return {std::chrono::year(year), std::chrono::month(month), std::chrono::day(day)};
}

int read_nanoseconds(Reader& reader) {
    if (!reader.next_is('.')) return 0;
    reader.one_of(".");
    int value = reader.digits(1) * 100'000'000;
    // ".25" gives 200,000,000 + 5 * 10,000,000. After the ninth digit the unit is 0, so further
    // digits are read but add nothing.
    for (int unit = 10'000'000; reader.next_is_digit(); unit /= 10)
        value += reader.digits(1) * unit;
    return value;
}

// Reads a time's offset from UTC and returns it in seconds. Returns nothing for an impossible
// offset, such as "+25:00".
std::optional<int> read_offset(Reader& reader) {
    const auto sign = reader.one_of("Zz+-");
    // Also reached after a mismatch, when the sign is a zero byte. The reader remembers that, and
    // read_all() reports it.
    if (sign != '+' && sign != '-') return 0;
    const auto hours = reader.digits(2);
    reader.one_of(":");
    const auto minutes = reader.digits(2);
    if (hours > 23 || minutes > 59) return {};
    // "-03:30" gives -(10800 + 1800) = -12600.
    return (hours * 3600 + minutes * 60) * (sign == '-' ? -1 : 1);
}

}  // namespace

std::int64_t now_ms() {
    return unix_ns() / 1'000'000;
}

Steady steady_now() {
    if (clock_stopped) return Steady(nanoseconds(stopped_steady_ns));
    return steady_clock::now();
}

year_month_day ZonedTime::date() const {
    // Adds the offset first, to get the date on the local calendar. floor() rounds to the earlier
    // day even before 1970, where a plain division would round to the later one.
    return floor<days>(sys_seconds(std::chrono::seconds(seconds + utc_offset_seconds)));
}

int ZonedTime::hour() const {
    // The second remainder makes times before 1970 positive: -1 becomes 86399, which is in hour
    // 23.
    const auto second_of_day =
        ((seconds + utc_offset_seconds) % day_seconds + day_seconds) % day_seconds;
    return static_cast<int>(second_of_day / 3600);
}

ZonedTime utc_now() {
    return utc_from(unix_ns(), 1'000'000'000);
}
ZonedTime local_now() {
    return at_local_offset(utc_now());
}
ZonedTime utc_time(std::int64_t ms) {
    return utc_from(ms, 1000);
}
ZonedTime local_time(std::int64_t ms) {
    return at_local_offset(utc_time(ms));
}

std::string to_rfc3339(const ZonedTime& time) {
    // Lies between 0 and 86399, because date() rounds the same sum down to its day.
    const auto second_of_day = (time.seconds + time.utc_offset_seconds) -
                               sys_days(time.date()).time_since_epoch().count() * day_seconds;
    auto text = fmt::format("{}T{:02}:{:02}:{:02}", date_text(time.date()), second_of_day / 3600,
                            second_of_day / 60 % 60, second_of_day % 60);

    // Writes 3, 6 or 9 digits, whichever is the shortest that loses nothing: 250,000,000 becomes
    // ".250" and 1,500 becomes ".000001500".
    if (time.nanoseconds % 1'000 != 0) {
        text += fmt::format(".{:09}", time.nanoseconds);
    } else if (time.nanoseconds % 1'000'000 != 0) {
        text += fmt::format(".{:06}", time.nanoseconds / 1'000);
    } else if (time.nanoseconds != 0) {
        text += fmt::format(".{:03}", time.nanoseconds / 1'000'000);
    }

    // The sign is written separately, so the division works on the absolute value: -12600 gives
    // 210 minutes and "-03:30". UTC is written as "+00:00".
    const auto offset = std::abs(time.utc_offset_seconds) / 60;
    return text + fmt::format("{}{:02}:{:02}", time.utc_offset_seconds < 0 ? '-' : '+', offset / 60,
                              offset % 60);
}

std::optional<ZonedTime> parse_rfc3339(std::string_view text) {
    // All parts are read without checks in between, because the reader remembers a mismatch until
    // read_all() is asked below.
    Reader reader(text);
    const auto date = read_date(reader);
    reader.one_of("Tt ");
    const auto hour = reader.digits(2);
    reader.one_of(":");
    const auto minute = reader.digits(2);
    reader.one_of(":");
    const auto second = reader.digits(2);
    const auto nanoseconds = read_nanoseconds(reader);
    const auto offset = read_offset(reader);
    // Second 60 is a leap second.
    if (!reader.read_all() || !date.ok() || hour > 23 || minute > 59 || second > 60 || !offset) {
        return {};
    }
    const auto days = sys_days(date).time_since_epoch().count();
    // The text states local time, so the offset is subtracted: 01:00:00+01:00 is midnight in UTC.
    // Second 60 becomes the first second of the next minute.
    return ZonedTime{days * day_seconds + hour * 3600 + minute * 60 + second - *offset, nanoseconds,
                     *offset};
}

std::string date_text(const year_month_day& date) {
    return fmt::format("{:04}-{:02}-{:02}", static_cast<int>(date.year()),
                       static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()));
}

std::optional<year_month_day> parse_date(std::string_view text) {
    Reader reader(text);
    const auto date = read_date(reader);
    // date.ok() refuses days that don't exist, such as 2023-02-29.
    if (!reader.read_all() || !date.ok()) return {};
    return date;
}

StoppedClock::StoppedClock(std::int64_t now_ms) {
    stopped_unix_ns = now_ms * 1'000'000;
    stopped_steady_ns = steady_clock::now().time_since_epoch().count();
    // Set last, so that no thread that sees the clock stopped reads times that aren't set yet.
    clock_stopped = true;
}

StoppedClock::~StoppedClock() {
    waiting_for_stopped_clock().with([](auto& all) {
        // Cleared inside with(), where wait_on_stopped_clock() checks it once more, so nothing is
        // added to the list after it was emptied.
        clock_stopped = false;
        for (const auto& one : std::exchange(all, {})) {
            // A callback that waits for 5 seconds, of which 2 were advanced, is told that 3 are
            // left.
            one.reached(nanoseconds(one.until_steady_ns - stopped_steady_ns));
        }
    });
}

void StoppedClock::advance(nanoseconds duration) {
    waiting_for_stopped_clock().with([&](auto& all) {
        stopped_unix_ns += duration.count();
        stopped_steady_ns += duration.count();
        std::erase_if(all, [](const Waiting& one) {
            if (one.until_steady_ns > stopped_steady_ns) return false;
            // Runs while erase_if walks through the list, so a callback must not call
            // wait_on_stopped_clock(), which would add to the same vector.
            one.reached(0ns);
            return true;
        });
    });
}

// Returns false if the clock isn't stopped or there is nothing to wait for. `reached` is then
// neither kept nor called, and the caller has to do the waiting itself.
bool wait_on_stopped_clock(nanoseconds duration, std::function<void(nanoseconds)> reached) {
    if (!clock_stopped || duration <= 0ns) return false;
    return waiting_for_stopped_clock().with([&](auto& all) {
        // The clock may have started again since the first check. A callback added now would miss
        // the destructor's calls.
        if (!clock_stopped) return false;
        all.push_back({stopped_steady_ns + duration.count(), std::move(reached)});
        return true;
    });
}

}  // namespace korvel::times
