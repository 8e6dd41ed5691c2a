#include "commands/proxy/codex_http_proxy/notices.h"

#include "base/json/outline.h"
#include "base/text.h"

namespace desktop_lib::commands::codex_http_proxy {

using namespace std::chrono_literals;

// ---- What the user doesn't know yet

bool GateNotice::observe(std::string_view code) {
    const std::scoped_lock lock(mutex_);
    if (code != "model_entitlement_downgraded") return seen_.emplace(code).second;
    // Korvel's service sends this code with every response while the user's plan doesn't include
    // the chosen model. So report it at most every half hour.
    const auto now = times::steady_now();
    if (downgrade_at_ && now - *downgrade_at_ < 30min) return false;
    downgrade_at_ = now;
    return true;
}

void GateNotice::forget() {
    const std::scoped_lock lock(mutex_);
    seen_.clear();
}

// ---- Scanning a response

namespace {

constexpr std::size_t most_collected = 256 << 10;

// Converts the service's name for a refusal into the code that Korvel's page knows. Returns an
// empty text for other errors.
std::string_view risk_named(const json::Value& name) {
    constexpr std::pair<std::string_view, std::string_view> risks[] = {
        {"cyber_policy", "cyber_policy"},
        {"invalid_prompt", "invalid_prompt"},
        {"account_disabled", "account_disabled"},
        {"content_policy_blocked", "content_policy_blocked"},
        {"content_policy_violation", "content_policy_blocked"},
    };
    for (const auto& [given, code] : risks) {
        if (name.string() && *name.string() == given) return code;
    }
    return {};
}

// Returns whether the beginning of an event shows that it can't be a refusal, so that it needn't be
// parsed. This is so for nearly all events, because they only bring a little more text.
bool is_visibly_irrelevant(std::string_view data) {
    constexpr std::string_view start = R"({"type":"response.)";
    if (!data.starts_with(start)) return false;
    data.remove_prefix(start.size());
    constexpr std::string_view others[] = {"output_", "reasoning_", "content_part.",
                                           "function_call_arguments."};
    return std::ranges::any_of(others, [&](auto other) { return data.starts_with(other); });
}

}  // namespace

std::vector<RiskScanner::Outcome> RiskScanner::feed(std::string_view piece) {
    is_event_stream_ ? feed_events(piece) : feed_body(piece);
    return std::exchange(found_, {});
}

std::vector<RiskScanner::Outcome> RiskScanner::finish() {
    if (!abandoned_ && !done_) {
        const auto rest = std::exchange(collected_, {});
        if (is_event_stream_) {
            read_event(rest);
        } else {
            read_value(rest);
            succeed();
        }
    }
    return std::exchange(found_, {});
}

void RiskScanner::collect(std::string_view text) {
    if (collected_.size() + text.size() > most_collected) {
        collected_ = {};
        abandoned_ = true;
    }
    if (!abandoned_) collected_ += text;
}

// Reads the events in a piece of the stream. An empty line ends an event. Only an event that is
// spread over several pieces has to be copied.
void RiskScanner::feed_events(std::string_view piece) {
    std::size_t line = 0;
    const auto is_empty = [&](std::size_t end) {
        return at_line_start_ &&
               piece.substr(line, end - line).find_first_not_of('\r') == piece.npos;
    };
    for (auto end = piece.find('\n'); end != piece.npos; end = piece.find('\n', line)) {
        const bool event_ended = is_empty(end);
        at_line_start_ = true;
        line = end + 1;
        if (!event_ended) continue;
        if (collected_.empty() && !abandoned_ && line <= most_collected) {
            read_event(piece.substr(0, line));
        } else {
            collect(piece.substr(0, line));
            read_event(collected_);
        }
        collected_.clear();
        abandoned_ = false;
        piece.remove_prefix(line);
        line = 0;
    }
    at_line_start_ = is_empty(piece.size());
    collect(piece);
}

void RiskScanner::read_event(std::string_view event) {
    std::string_view data;
    std::string joined;
    while (!event.empty()) {
        auto line = event.substr(0, event.find('\n'));
        event.remove_prefix(std::min(line.size() + 1, event.size()));
        while (line.ends_with('\r')) line.remove_suffix(1);
        if (!line.starts_with("data:")) continue;
        line.remove_prefix(line.starts_with("data: ") ? 6 : 5);
        if (data.empty()) {
            data = line;
        } else {
            joined = fmt::format("{}\n{}", data, line);
            data = joined;
        }
    }
    if (data == "[DONE]") return succeed();
    if (!data.empty() && !is_visibly_irrelevant(data)) read_value(data);
}

void RiskScanner::feed_body(std::string_view piece) {
    if (abandoned_ || done_) return;
    collect(piece);
    const auto last = collected_.find_last_not_of(" \t\r\n");
    if (last == std::string::npos || (collected_[last] != ']' && collected_[last] != '}')) return;
    if (!read_value(collected_)) return;
    done_ = true;
    succeed();
}

// Returns false if the text isn't complete JSON.
bool RiskScanner::read_value(std::string_view text) {
    const auto value = json::Outline::of(text);
    if (!value) return false;
    const auto type = value->string({"type"});
    const auto error = value->value({"error"});
    if (type == "error") {
        failed_ = true;
        classify(error ? *error : *value->value({}));
    } else if (!type || (type == "response" && value->string({"status"}) == "failed")) {
        if (error) classify(*error);
    } else if (type == "response.failed") {
        failed_ = true;
        classify(value->value({"response", "error"}).value_or(nullptr));
    } else if (type == "response.incomplete") {
        failed_ = true;
    } else if (type == "response.completed" || type == "message_stop") {
        succeed();
    }
    return true;
}

void RiskScanner::classify(const json::Value& error) {
    if (!error.object()) return;
    failed_ = true;
    auto code = risk_named(error["code"]);
    if (code.empty()) code = risk_named(error["type"]);
    if (!code.empty()) found_.push_back({code});
}

void RiskScanner::succeed() {
    if (failed_ || succeeded_ || status_ < 200 || status_ > 299) return;
    succeeded_ = true;
    found_.push_back({});
}

// ---- Telling the page

RiskNotice::RiskNotice(EventSink& sink, GateNotice& gate, RiskScanner scanner,
                       std::optional<std::string> request_id, bool has_gate_header)
    : sink_(sink),
      gate_(gate),
      scanner_(std::move(scanner)),
      request_id_(std::move(request_id)),
      has_gate_header_(has_gate_header) {}

void RiskNotice::report(const std::vector<RiskScanner::Outcome>& outcomes) {
    for (const auto& [code] : outcomes) {
        if (code.empty()) {
            if (!has_gate_header_) gate_.forget();
        } else if (gate_.observe(code)) {
            sink_.emit_gate({.code = std::string(code), .request_id = request_id_});
        }
    }
}

// ---- Headers of the gateway

std::optional<GatewayTiming> parse_gateway_timing(std::string_view value) {
    const auto number = text::to_number<std::uint64_t>;
    std::optional<std::uint64_t> gw;
    std::optional<std::optional<std::uint64_t>> up;
    while (true) {
        const auto end = value.find(';');
        const auto piece = value.substr(0, end);
        const auto equals = piece.find('=');
        if (equals == piece.npos) return std::nullopt;
        const auto key = text::trim(piece.substr(0, equals));
        const auto given = number(text::trim(piece.substr(equals + 1)));
        if (key == "gw") gw = given;
        if (key == "up") up = given;
        if (end == value.npos) break;
        value.remove_prefix(end + 1);
    }
    if (!gw || !up) return std::nullopt;
    return GatewayTiming{*gw, *up};
}

std::optional<ModelSubstitution> parse_model_substitution(std::optional<std::string_view> value) {
    const auto end = value ? value->find(';') : std::string_view::npos;
    if (end == std::string_view::npos) return std::nullopt;
    const auto from = text::trim(value->substr(0, end)), to = text::trim(value->substr(end + 1));
    if (from.empty() || to.empty()) return std::nullopt;
    return ModelSubstitution{std::string(from), std::string(to)};
}

}  // namespace desktop_lib::commands::codex_http_proxy
