#include "base/text.h"
#include "base/times.h"
#include "commands/relays/provider_oauth/quota.h"

namespace desktop_lib::commands::provider_oauth::quota {

using json::Value;

namespace {

constexpr std::size_t most_extra_limits = 64;

// Reads a number, which may be written as text.
std::optional<double> number(const Value& value) {
    const auto* text = value.string();
    if (!text) return value.number();
    return text::to_number<double>(*text);
}

// Rounds a number down. Returns the largest possible value if the number is too large.
std::optional<std::uint64_t> count(const Value& value) {
    const auto amount = number(value);
    if (!amount || !std::isfinite(*amount) || *amount < 0) return std::nullopt;
    constexpr auto too_large = 18446744073709551616.0;
    return *amount >= too_large ? std::numeric_limits<std::uint64_t>::max()
                                : static_cast<std::uint64_t>(*amount);
}

// Reads a time: seconds since 1970, or a text in RFC 3339 format.
std::optional<std::int64_t> timestamp(const Value& value) {
    if (const auto seconds = value.integer()) {
        return *seconds > 0 ? seconds : std::nullopt;
    }
    if (!value.string()) return std::nullopt;
    const auto time = times::parse_rfc3339(*value.string());
    return time ? std::optional(time->seconds) : std::nullopt;
}

std::string cleaned(const std::string& text) {
    std::string clean;
    std::size_t length = 0;
    for (const auto character : text::characters(text)) {
        if (text::is_control(character)) continue;
        if (length++ == 128) break;
        clean += text::to_utf8(character);
    }
    return clean;
}

std::optional<std::string> name(const Value& value) {
    if (!value.string() || value.string()->empty()) return std::nullopt;
    return cleaned(*value.string());
}

std::optional<std::int64_t> reset_time(const Value& window, std::int64_t now) {
    if (const auto at = timestamp(window["reset_at"])) return at;
    const auto after = count(window["reset_after_seconds"]);
    constexpr std::uint64_t most = std::numeric_limits<std::int64_t>::max();
    if (!after || *after > most - static_cast<std::uint64_t>(now)) return std::nullopt;
    return now + static_cast<std::int64_t>(*after);
}

void add_windows(std::vector<Window>& windows, const std::string& prefix, const std::string& name,
                 const Value& limit, std::int64_t now) {
    const bool limited = limit["limit_reached"] == Value(true) || limit["allowed"] == Value(false);
    for (const std::string key : {"primary_window", "secondary_window"}) {
        const auto& window = limit[key];
        if (!window.object()) continue;
        auto used = number(window["used_percent"]);
        if (used && !std::isfinite(*used)) used.reset();
        windows.push_back({.id = prefix + ":" + key,
                           .name = name,
                           .seconds = count(window["limit_window_seconds"]),
                           .remaining_percent = used.transform(
                               [](double used) { return std::clamp(100 - used, 0.0, 100.0); }),
                           .reset_at = reset_time(window, now),
                           .limited = limited});
    }
}

// Writes the balance with as few digits as possible and without an exponent: "12.5",
// "100000000000000000000000".
std::optional<std::string> balance_text(const Value& balance) {
    const auto amount = number(balance);
    if (!amount || !std::isfinite(*amount) || *amount < 0) return std::nullopt;
    char buffer[400];
    const auto written = [&](std::chars_format format) {
        return std::string(buffer,
                           std::to_chars(buffer, buffer + sizeof buffer, *amount, format).ptr);
    };
    if (*amount < 1e16) return written(std::chars_format::fixed);
    // For larger numbers, the fixed format would add meaningless digits, so take those of the
    // scientific format and fill up with zeros.
    const auto text = written(std::chars_format::scientific);
    const auto e = text.find('e');
    auto digits = text.substr(0, e);
    std::erase(digits, '.');
    digits.resize(std::stoul(text.substr(e + 1)) + 1, '0');
    return digits;
}

bool is_or_missing(const Value& value, std::string_view expected) {
    const auto* text = value.string();
    return !text || text->empty() || text::lower_ascii(*text) == expected;
}

}  // namespace

Snapshot parse(const Value& usage, std::int64_t now) {
    constexpr std::string_view known[] = {"rate_limit", "code_review_rate_limit",
                                          "additional_rate_limits", "credits"};
    const auto* members = usage.object();
    if (!members || std::ranges::none_of(known, [&](auto key) { return members->find(key); })) {
        throw Failure("暂时无法获取 ChatGPT 额度，请稍后刷新。");
    }
    Snapshot snapshot{.fetched_at = now,
                      .plan = name(usage["plan_type"]),
                      .credit_balance = balance_text(usage["credits"]["balance"]),
                      .unlimited_credits = usage["credits"]["unlimited"] == Value(true)};

    auto& windows = snapshot.windows;
    add_windows(windows, "main", "模型使用", usage["rate_limit"], now);
    add_windows(windows, "review", "代码审查", usage["code_review_rate_limit"], now);
    if (const auto* limits = usage["additional_rate_limits"].array()) {
        for (std::size_t i = 0; i < std::min(limits->size(), most_extra_limits); ++i) {
            const auto& limit = (*limits)[i];
            const auto label = name(limit["limit_name"])
                                   .or_else([&] { return name(limit["metered_feature"]); })
                                   .value_or(fmt::format("附加额度 {}", i + 1));
            add_windows(windows, fmt::format("extra-{}", i), label, limit["rate_limit"], now);
        }
    }
    try {
        snapshot.resets = parse_resets(usage["rate_limit_reset_credits"], now);
    } catch (const Failure&) {
        // Ignore the error: `fetch` requests the reset credits separately after this.
    }
    return snapshot;
}

ResetCredits parse_resets(const Value& response, std::int64_t now) {
    const Failure unreadable("暂时无法获取额度恢复次数。");
    const auto either = [&](std::string_view key, std::string_view other_key) {
        const auto first = count(response[key]);
        return first ? first : count(response[other_key]);
    };
    ResetCredits resets{
        .available = either("available_count", "availableCount"),
        .applicable = either("applicable_available_count", "applicableAvailableCount")};

    const auto* credits = response.array();
    for (const auto key : {"credits", "rate_limit_reset_credits", "items", "data"}) {
        if (!credits) credits = response[key].array();
    }
    if (!credits) {
        if (!resets.available && !resets.applicable) throw unreadable;
        return resets;
    }
    std::uint64_t counted = 0;
    for (const auto& credit : *credits) {
        if (!credit.object()) throw unreadable;
        const auto& type =
            credit["reset_type"].string() ? credit["reset_type"] : credit["resetType"];
        if (!is_or_missing(type, "codex_rate_limits")) continue;
        if (!is_or_missing(credit["status"], "available")) continue;
        const auto at = timestamp(credit["expires_at"]);
        const auto expires_at = at ? at : timestamp(credit["expiresAt"]);
        if (expires_at && *expires_at <= now) continue;
        if (expires_at) resets.expirations.push_back(*expires_at);
        ++counted;
    }
    std::ranges::sort(resets.expirations);
    if (!resets.expirations.empty()) resets.expires_at = resets.expirations.front();
    if (!resets.available) resets.available = counted;
    return resets;
}

}  // namespace desktop_lib::commands::provider_oauth::quota
