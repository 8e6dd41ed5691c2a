#pragma once

#include <set>

#include "bridge/commands.h"

// How much went through the model API proxy: sums of its request log for each day. They outlast the
// log and reach back two years.
namespace desktop_lib::commands::proxy_usage {

// What one upstream and one of its models did in one hour of the day.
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
    bool sealed = false;  // Over, and counted for good.
    std::vector<UsageRollupLine> lines;

    static constexpr auto fields = std::tuple{
        json::required("date", &UsageRollupDay::date),
        json::required("sealed", &UsageRollupDay::sealed),
        json::required("lines", &UsageRollupDay::lines),
    };
};

struct Usage {
    std::vector<UsageRollupDay> days;  // The oldest first.
    std::set<std::string> sealed;      // Stored for good: the log of these is needed no more.
};

// Counts the log as it is now and stores the sums. To be called while the log is held still. Fails
// when the stored sums can't be read; they stay as they are then.
Usage refresh(const Folders& folders);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::proxy_usage
