#pragma once

#include <set>

#include "bridge/commands.h"

// Usage statistics of the proxy: the sums of its request log for each day. They are kept for two
// years, much longer than the log.
namespace desktop_lib::commands::proxy_usage {

// The requests for one model at one upstream, in one hour of the day.
struct UsageRollupLine {
    std::optional<std::string> upstream_id, upstream_label;
    std::optional<std::string> model;
    std::optional<std::uint8_t> hour;
    std::uint64_t requests = 0, failures = 0;
    std::uint64_t input_tokens = 0, cached_tokens = 0, output_tokens = 0;

    static constexpr auto fields = std::tuple{
        json::optional("upstreamId", &UsageRollupLine::upstream_id),
        json::optional("upstreamLabel", &UsageRollupLine::upstream_label),
        json::optional("model", &UsageRollupLine::model),
        json::optional("hour", &UsageRollupLine::hour),
        json::required("requests", &UsageRollupLine::requests),
        json::required("failures", &UsageRollupLine::failures),
        json::required("inputTokens", &UsageRollupLine::input_tokens),
        json::required("cachedTokens", &UsageRollupLine::cached_tokens),
        json::required("outputTokens", &UsageRollupLine::output_tokens),
    };
};

struct UsageRollupDay {
    std::string date;     // "2026-03-07"
    bool sealed = false;  // The day is over, and its sums are final.
    std::vector<UsageRollupLine> lines;

    static constexpr auto fields = std::tuple{
        json::required("date", &UsageRollupDay::date),
        json::required("sealed", &UsageRollupDay::sealed),
        json::required("lines", &UsageRollupDay::lines),
    };
};

struct Usage {
    std::vector<UsageRollupDay> days;  // The oldest first.
    std::set<std::string> sealed;      // The dates of sealed days. Their logs can be deleted.
};

// Counts the requests in the log and stores the sums. The caller must hold the lock from
// `lock_log`. Throws if the stored sums can't be read, and leaves their file unchanged.
Usage refresh(const Folders& folders);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::proxy_usage
