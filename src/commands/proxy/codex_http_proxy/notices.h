#pragma once

#include <mutex>
#include <set>

#include "base/times.h"
#include "commands/proxy/codex_http_proxy/events.h"

// What answers of the default upstream tell about the account: the gateway marks them with codes,
// and refusals for the content of a conversation have codes of their own.
namespace desktop_lib::commands::codex_http_proxy {

// Decides which codes are news to the user. One for each run of the proxy. Callable from any
// thread.
class GateNotice {
 public:
    // Whether the code is to be announced now.
    bool observe(std::string_view code);
    // A request succeeded: what happens from now on is news again.
    void forget();

 private:
    std::mutex mutex_;
    std::set<std::string, std::less<>> seen_;
    std::optional<times::Steady> downgrade_at_;
};

// Looks for refusals in an answer, an event stream or one JSON value, and for its success.
class RiskScanner {
 public:
    RiskScanner(int status, bool is_event_stream)
        : status_(status), is_event_stream_(is_event_stream) {}

    struct Outcome {
        std::string_view code;  // Empty: the answer succeeded.
    };
    std::vector<Outcome> feed(std::string_view piece);
    std::vector<Outcome> finish();

 private:
    void feed_events(std::string_view piece);
    void feed_body(std::string_view piece);
    void collect(std::string_view text);
    void read_event(std::string_view event);
    bool read_value(std::string_view text);
    void classify(const json::Value& error);
    void succeed();

    const int status_;
    const bool is_event_stream_;
    std::string collected_;  // Of an event, or of the whole body.
    bool abandoned_ = false;
    bool at_line_start_ = true;
    bool failed_ = false, succeeded_ = false, done_ = false;
    std::vector<Outcome> found_;
};

// Looks through one answer and tells the page what is news.
class RiskNotice {
 public:
    RiskNotice(EventSink& sink, GateNotice& gate, RiskScanner scanner,
               std::optional<std::string> request_id, bool has_gate_header);

    void take(std::string_view piece) { tell(scanner_.feed(piece)); }
    void finish() { tell(scanner_.finish()); }

 private:
    void tell(const std::vector<RiskScanner::Outcome>& outcomes);

    EventSink& sink_;
    GateNotice& gate_;
    RiskScanner scanner_;
    std::optional<std::string> request_id_;
    bool has_gate_header_;
};

// "gw=12; up=30": milliseconds that the gateway and its upstream took.
struct GatewayTiming {
    std::uint64_t gw_ms;
    std::optional<std::uint64_t> up_ms;
};
std::optional<GatewayTiming> parse_gateway_timing(std::string_view value);

// "asked-for; answered": another model stood in.
struct ModelSubstitution {
    std::string from_model, to_model;
};
std::optional<ModelSubstitution> parse_model_substitution(std::optional<std::string_view> value);

}  // namespace desktop_lib::commands::codex_http_proxy
