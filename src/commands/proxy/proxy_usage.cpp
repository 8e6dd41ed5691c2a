#include "commands/proxy/proxy_usage.h"

#include <fstream>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/times.h"
#include "commands/proxy/daily_logs.h"

namespace desktop_lib::commands::proxy_usage {

namespace {

constexpr std::size_t most_log_lines = 2'000'000;
constexpr std::size_t most_lines_with_model = 2'000;
constexpr std::size_t most_days = 730;
constexpr auto no_access = "无法访问应用数据目录";

struct UsageRollupStore {
    std::uint8_t version = 1;
    std::vector<UsageRollupDay> days;
    // If the clock was ahead and is corrected, a day may come again after its log has been counted
    // and deleted. `earlier` contains the sums of such days, which are added to those of the new
    // log.
    std::vector<UsageRollupDay> earlier;

    static constexpr auto fields = std::tuple{
        json::defaulted("version", &UsageRollupStore::version),
        json::defaulted("days", &UsageRollupStore::days),
        json::left_out("earlier", &UsageRollupStore::earlier),
    };
};

// The values of a log line that the statistics use.
struct UsageLogRow {
    std::optional<std::string> ts;
    std::optional<std::uint16_t> status;
    std::optional<std::uint64_t> input_tokens, cached_tokens, tokens_out;
    std::optional<std::string> error;
    std::optional<std::string> upstream_id, upstream_label, model;

    static constexpr auto fields = std::tuple{
        json::optional("ts", &UsageLogRow::ts),
        json::optional("status", &UsageLogRow::status),
        json::optional("inputTokens", &UsageLogRow::input_tokens),
        json::optional("cachedTokens", &UsageLogRow::cached_tokens),
        json::optional("tokensOut", &UsageLogRow::tokens_out),
        json::optional("error", &UsageLogRow::error),
        json::optional("upstreamId", &UsageLogRow::upstream_id),
        json::optional("upstreamLabel", &UsageLogRow::upstream_label),
        json::optional("model", &UsageLogRow::model),
    };
};

// ---- Counting a day

class DayCount {
 public:
    explicit DayCount(std::vector<UsageRollupLine> earlier) : lines_(std::move(earlier)) {
        for (const auto& line : lines_) {
            places_.try_emplace({line.upstream_id, line.model, line.hour}, places_.size());
        }
    }
    void add(UsageLogRow row) {
        auto& line = line_of(row);
        ++line.requests;
        if (row.error || row.status.value_or(0) >= 400) ++line.failures;
        line.input_tokens += row.input_tokens.value_or(0);
        line.cached_tokens += row.cached_tokens.value_or(0);
        line.output_tokens += row.tokens_out.value_or(0);
        if (row.upstream_label) line.upstream_label = std::move(row.upstream_label);
    }
    std::vector<UsageRollupLine> take() { return std::move(lines_); }

 private:
    UsageRollupLine& line_of(const UsageLogRow& row) {
        const auto time = times::parse_rfc3339(row.ts.value_or(""));
        const auto hour = time ? std::optional<std::uint8_t>(time->hour()) : std::nullopt;
        Key key(row.upstream_id, row.model, hour);
        // Requests may name any number of models. Beyond the limit, count requests without the
        // model's name.
        if (lines_.size() >= most_lines_with_model && !places_.contains(key)) {
            std::get<1>(key).reset();
        }
        const auto [place, is_new] = places_.try_emplace(key, lines_.size());
        if (is_new) {
            lines_.push_back(
                {.upstream_id = row.upstream_id, .model = std::get<1>(key), .hour = hour});
        }
        return lines_[place->second];
    }

    using Key = std::tuple<std::optional<std::string>, std::optional<std::string>,
                           std::optional<std::uint8_t>>;
    std::vector<UsageRollupLine> lines_;
    std::map<Key, std::size_t> places_;
};

std::vector<UsageRollupLine> count_log(const std::filesystem::path& path,
                                       std::vector<UsageRollupLine> earlier) {
    std::ifstream log(path, std::ios::binary);
    if (!log) throw SystemFailure(errno);
    DayCount count(std::move(earlier));
    std::string line;
    for (std::size_t i = 0; i < most_log_lines && std::getline(log, line); ++i) {
        try {
            count.add(json::read<UsageLogRow>(text::trim(line)));
        } catch (const Failure&) {
            // Skip lines that are damaged or cut off.
        }
    }
    if (log.bad()) throw SystemFailure(std::errc::io_error);
    return count.take();
}

// ---- The stored days

std::filesystem::path store_path(const Folders& folders) {
    try {
        files::make_folders(folders.data);
    } catch (const Failure& failure) {
        log_line("usage rollup app data dir create failed: {}", failure.what());
        throw Failure(no_access);
    }
    return folders.data / "proxy-usage-rollups.json";
}

// Returns an empty store if the file is missing or damaged. Throws if the file exists but can't be
// read. Otherwise, the caller would overwrite the stored sums, which can't be counted again because
// their logs have been deleted.
UsageRollupStore read_store(const std::filesystem::path& path) {
    try {
        const auto text = files::read_if_exists(path);
        if (!text) return {};
        try {
            return json::read<UsageRollupStore>(*text);
        } catch (const Failure& failure) {
            log_line("usage rollup store parse failed: {}", failure.what());
        }
        files::set_aside(path);
        return {};
    } catch (const SystemFailure& failure) {
        log_line("usage rollup store read failed: {}", failure.what());
        throw Failure(no_access);
    }
}

std::vector<UsageRollupLine> lines_of(const std::vector<UsageRollupDay>& days,
                                      std::string_view date) {
    const auto day = std::ranges::find(days, date, &UsageRollupDay::date);
    return day == days.end() ? std::vector<UsageRollupLine>() : day->lines;
}

void put(std::vector<UsageRollupDay>& days, UsageRollupDay day) {
    const auto place = std::ranges::lower_bound(days, day.date, {}, &UsageRollupDay::date);
    if (place != days.end() && place->date == day.date) {
        *place = std::move(day);
    } else {
        days.insert(place, std::move(day));
    }
}

}  // namespace

Usage refresh(const Folders& folders) {
    const auto path = store_path(folders);
    const auto today = times::date_text(times::local_now().date());
    auto store = read_store(path);

    std::ranges::sort(store.days, {}, &UsageRollupDay::date);
    const auto logs = codex_proxy_log::daily_logs(folders.logs);
    std::set<std::string> sealed;
    for (const auto& day : store.days) {
        if (!day.sealed) continue;
        // A day is sealed when it is over. But if the user has travelled west or set the clock
        // back, the same date comes again. Then go on counting that day.
        if (day.date < today) {
            sealed.insert(day.date);
        } else if (!std::ranges::count(logs, day.date, &codex_proxy_log::DailyLog::date)) {
            put(store.earlier, day);
        }
    }
    for (const auto& [date, log] : logs) {
        if (sealed.contains(date)) continue;
        try {
            put(store.days, {date, date < today, count_log(log, lines_of(store.earlier, date))});
            if (date < today) sealed.insert(date);
        } catch (const Failure& failure) {
            // Keep the day's previous sums. The next call counts the log again.
            log_line("usage of {} can't be counted: {}", date, failure.what());
        }
    }
    if (store.days.size() > most_days)
        store.days.erase(store.days.begin(), store.days.end() - most_days);

    try {
        // Write the file only if the sums have changed, because the page calls this every minute.
        const auto text = json::to_text(store);
        if (files::read_if_exists(path) != text) files::write_atomic(path, text);
    } catch (const Failure& failure) {
        log_line("usage rollup store write failed: {}", failure.what());
        sealed.clear();
    }
    return {std::move(store.days), std::move(sealed)};
}

void add_commands(Commands& commands) {
    commands.in_order("read_proxy_usage_rollups", [](App& app) {
        const auto held = codex_proxy_log::lock_log();
        return refresh(app.folders()).days;
    });
}

}  // namespace desktop_lib::commands::proxy_usage
