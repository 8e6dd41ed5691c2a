#pragma once

#include <mutex>
#include <set>

#include "base/times.h"
#include "commands/proxy/codex_http_proxy/events.h"

// Finds messages about the account in the responses of Korvel's service. Some are codes in a
// header, others are errors in the body, such as a refusal because of a thread's content.
namespace desktop_lib::commands::codex_http_proxy {

// Decides whether to tell the user about a message from Korvel's service, by its code (such as
// "cyber_policy"). Each start of the proxy creates a new object. Callable from any thread.
class GateNotice {
 public:
    // Returns whether to tell the user about the code now.
    bool observe(std::string_view code);
    // Call this when a request has succeeded. If the same codes come later, they are reported
    // again.
    void forget();

 private:
    std::mutex mutex_;
    std::set<std::string, std::less<>> seen_;
    std::optional<times::Steady> downgrade_at_;
};

// Reads a response, which is an event stream or a JSON value. Finds out whether the request has
// succeeded, or why the service has refused it.
class RiskScanner {
 public:
    RiskScanner(int status, bool is_event_stream)
        : status_(status), is_event_stream_(is_event_stream) {}

    struct Outcome {
        std::string_view code;  // Empty if the request succeeded.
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
    std::string collected_;  // The incomplete event or body so far.
    bool abandoned_ = false;
    bool at_line_start_ = true;
    bool failed_ = false, succeeded_ = false, done_ = false;
    std::vector<Outcome> found_;
};

// Looks for refusals in one response and reports them to the page, which informs the user. Leaves
// out refusals that the user already knows about.
class RiskNotice {
 public:
    RiskNotice(EventSink& sink, GateNotice& gate, RiskScanner scanner,
               std::optional<std::string> request_id, bool has_gate_header);

    void take(std::string_view piece) { report(scanner_.feed(piece)); }
    void finish() { report(scanner_.finish()); }

 private:
    void report(const std::vector<RiskScanner::Outcome>& outcomes);

    EventSink& sink_;
    GateNotice& gate_;
    RiskScanner scanner_;
    std::optional<std::string> request_id_;
    bool has_gate_header_;
};

// The header "x-korvel-timing", such as "gw=12; up=30": how many milliseconds Korvel's gateway and
// the model took.
struct GatewayTiming {
    std::uint64_t gw_ms;
    std::optional<std::uint64_t> up_ms;
};
std::optional<GatewayTiming> parse_gateway_timing(std::string_view value);

// The header "x-korvel-model-substitution". If Korvel's service has used another model than the
// requested one, the header names both: "<requested model>; <answering model>".
struct ModelSubstitution {
    std::string from_model, to_model;
};
std::optional<ModelSubstitution> parse_model_substitution(std::optional<std::string_view> value);

}  // namespace desktop_lib::commands::codex_http_proxy
