#pragma once

#include <deque>

#include "base/guarded.h"
#include "base/times.h"
#include "bridge/app.h"
#include "commands/proxy/proxy_event.h"

// Tells the page and the request log about the requests that pass through the proxy.
namespace desktop_lib::commands::codex_http_proxy {

// The gateway tells something about the account or the model.
struct ProxyGateEvent {
    std::string code;
    std::optional<std::string> request_id;
    std::optional<std::string> from_model, to_model;  // Another model answered than was asked for.

    static constexpr auto fields = std::tuple{
        json::required("code", &ProxyGateEvent::code),
        json::left_out("request_id", &ProxyGateEvent::request_id),
        json::left_out("from_model", &ProxyGateEvent::from_model),
        json::left_out("to_model", &ProxyGateEvent::to_model),
    };
};

inline constexpr Event<ProxyEvent> proxy_event{"codex-proxy-event"};
inline constexpr Event<ProxyGateEvent> gate_event{"codex-proxy-gate"};
// Time to look whether Codex's list of models is still right.
inline constexpr Event<> catalog_refresh_due{"codex-catalog-refresh-due"};

// Where events go: the page, the log, and the newest ones that the page can ask for. One for each
// start of the proxy. Callable from any thread.
class EventSink {
 public:
    // Without an application, as in tests, no page is told.
    explicit EventSink(App* app, EventLog log = {});

    // For "start" and "end".
    void emit(ProxyEvent event);
    // For all between: they are neither kept nor logged.
    void show(const ProxyEvent& event) const;
    void emit_gate(const ProxyGateEvent& event) const;

    // Newest first.
    std::vector<ProxyEvent> recent() const;

    App* app() const { return app_; }

 private:
    App* app_;
    EventLog log_;
    mutable Guarded<std::deque<ProxyEvent>> recent_;
};

// Ends a request that was refused before it counted as active.
void emit_end(EventSink& sink, const ProxyEvent& known, int status, std::string error,
              std::optional<std::string> failure = std::nullopt);

struct ProxyStats {
    std::atomic<std::uint64_t> next_request_id = 0;
    std::atomic<std::uint64_t> requests_total = 0;
    std::atomic<std::uint32_t> requests_active = 0;
    std::atomic<std::uint32_t> max_concurrency = 0;  // As the gateway announced it; 0: it did not.
};

// A request that is being forwarded. However it ends, by its last byte, a failure or a client that
// leaves, it then gives back its place among the active ones and sends the one "end" event.
class EndEventGuard {
 public:
    // Counts the request and sends its "start" event, which carries what is known.
    EndEventGuard(EventSink& sink, ProxyStats& stats, ProxyEvent known);
    EndEventGuard(const EndEventGuard&) = delete;
    ~EndEventGuard() { end(); }

    void show_phase(std::string phase) const;
    void show_progress(std::uint64_t since_first_piece_ms) const;
    // Ends the request now.
    void end();

    std::uint64_t age_ms() const;

    // All that is known by now.
    ProxyEvent known;
    // The upstream's head has arrived: what was measured on the way belongs into the end event.
    bool answered = false;

    EventSink& sink;

 private:
    ProxyStats& stats_;
    times::Steady started_at_;
    bool ended_ = false;
};

std::uint64_t ms_since(times::Steady start);

// Command.
std::vector<ProxyEvent> codex_proxy_recent_events();

// The reason of the newest failure, for those who tell the user why something does not work.
std::optional<std::string> last_failure_cause();

}  // namespace desktop_lib::commands::codex_http_proxy
