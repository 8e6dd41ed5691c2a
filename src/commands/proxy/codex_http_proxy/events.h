#pragma once

#include <deque>

#include "base/guarded.h"
#include "base/times.h"
#include "bridge/app.h"
#include "commands/proxy/proxy_event.h"

// Informs Korvel's pages and the request log about the requests that pass through the proxy.
namespace desktop_lib::commands::codex_http_proxy {

// A message from Korvel's service about the account or the model.
struct ProxyGateEvent {
    std::string code;
    std::optional<std::string> request_id;
    std::optional<std::string> from_model, to_model;  // Set if the service has used another model.

    static constexpr auto fields = std::tuple{
        json::required("code", &ProxyGateEvent::code),
        json::left_out("request_id", &ProxyGateEvent::request_id),
        json::left_out("from_model", &ProxyGateEvent::from_model),
        json::left_out("to_model", &ProxyGateEvent::to_model),
    };
};

inline constexpr Event<ProxyEvent> proxy_event{"codex-proxy-event"};
inline constexpr Event<ProxyGateEvent> gate_event{"codex-proxy-gate"};
// Tells the page to check whether Codex's list of models is up to date.
inline constexpr Event<> catalog_refresh_due{"codex-catalog-refresh-due"};

// Passes events to the page and to the log, and keeps the newest ones for the page. Each start of
// the proxy creates a new sink. Callable from any thread.
class EventSink {
 public:
    // In tests, `app` may be null. Then the events reach no page.
    explicit EventSink(App* app, EventLog log = {});

    // Reports a "start" or "end" event, and keeps it for `recent`.
    void emit(ProxyEvent event);
    // Reports any other event. These are neither kept nor logged.
    void show(const ProxyEvent& event) const;
    void emit_gate(const ProxyGateEvent& event) const;

    // Returns the newest "start" and "end" events, the latest first.
    std::vector<ProxyEvent> recent() const;

    App* app() const { return app_; }

 private:
    App* app_;
    EventLog log_;
    mutable Guarded<std::deque<ProxyEvent>> recent_;
};

// Sends the "end" event of a request that fails before it is forwarded. For forwarded requests,
// EndEventGuard does that.
void emit_end(EventSink& sink, const ProxyEvent& known, int status, std::string error,
              std::optional<ProxyFailure> failure = std::nullopt);

struct ProxyStats {
    std::atomic<std::uint64_t> next_request_id = 0;
    std::atomic<std::uint64_t> requests_total = 0;
    std::atomic<std::uint32_t> requests_active = 0;
    std::atomic<std::uint32_t> max_concurrency = 0;  // What Korvel's service allows. 0 if unknown.
};

// A request that is being forwarded. It counts as active until it ends: with the last byte, with an
// error, or because the client disconnects. In each case, exactly one "end" event is sent.
class EndEventGuard {
 public:
    // Counts the request and sends its "start" event with the values in `known`.
    EndEventGuard(EventSink& sink, ProxyStats& stats, ProxyEvent known);
    EndEventGuard(const EndEventGuard&) = delete;
    ~EndEventGuard() { end(); }

    void show_phase(ProxyPhase phase) const;
    void show_progress(std::uint64_t since_first_piece_ms) const;
    // Sends the "end" event now, instead of in the destructor. Does nothing the second time.
    void end();

    std::uint64_t age_ms() const;

    // Everything that is known about the request so far.
    ProxyEvent known;
    // Whether the head of the response has arrived. Only then does the "end" event contain all
    // measured values.
    bool answered = false;

    EventSink& sink;

 private:
    ProxyStats& stats_;
    times::Steady started_at_;
    bool ended_ = false;
};

std::uint64_t ms_since(times::Steady start);

// Returns the proxy's newest "start" and "end" events. A page calls this to list the latest
// requests.
std::vector<ProxyEvent> codex_proxy_recent_events();

// Returns the error text of the newest request that has failed. The report of a connection test
// contains this text.
std::optional<std::string> last_failure_cause();

}  // namespace desktop_lib::commands::codex_http_proxy
