#pragma once

#include <deque>

#include "base/guarded.h"
#include "base/json/records.h"
#include "base/times.h"
#include "bridge/app.h"

// What the page and the request log learn about the requests that pass through the proxy.
namespace desktop_lib::commands::codex_http_proxy {

// One record for all moments of a request. "start" and "end" come once each; between them "phase"
// tells of a new stage and "progress" how the answer grows.
struct ProxyEvent {
    std::uint64_t id = 0;
    std::string kind;
    std::optional<std::string> phase;
    std::uint64_t at_ms = 0;
    std::string method, path;
    std::uint64_t bytes_in = 0;               // Of the body as Codex sent it.
    std::optional<std::uint64_t> bytes_sent;  // Of the body as it left.
    std::optional<std::string> encoding;
    // Inline assets that were uploaded, and their size before and after.
    std::optional<std::uint32_t> images, files;
    std::optional<std::uint64_t> asset_bytes, asset_bytes_after;
    std::optional<std::string> thread_hash, request_kind;
    std::optional<std::string> routing_reason;
    std::optional<std::uint16_t> status;
    std::optional<std::uint64_t> assets_ms;
    std::optional<std::uint64_t> gw_ms, up_ms;  // The gateway's own time and its upstream's.
    std::optional<std::uint64_t> ready_ms;      // Until the request could be sent.
    std::optional<std::uint64_t> ttfb_ms;       // Until the answer's head.
    std::optional<std::uint64_t> dur_ms;
    std::optional<std::uint64_t> bytes_out, tokens_out;
    std::optional<std::uint64_t> input_tokens, cached_tokens;
    std::optional<std::uint64_t> upload_ms;
    std::optional<std::string> request_id, upstream_request_id;
    std::optional<std::string> error;
    std::optional<std::string> failure;
    std::optional<std::string> upstream_id, upstream_label;
    std::optional<std::string> model, reasoning_effort;

    static constexpr auto fields = std::tuple{
        json::required("id", &ProxyEvent::id),
        json::required("kind", &ProxyEvent::kind),
        json::optional("phase", &ProxyEvent::phase),
        json::required("atMs", &ProxyEvent::at_ms),
        json::required("method", &ProxyEvent::method),
        json::required("path", &ProxyEvent::path),
        json::required("bytesIn", &ProxyEvent::bytes_in),
        json::optional("bytesSent", &ProxyEvent::bytes_sent),
        json::optional("encoding", &ProxyEvent::encoding),
        json::optional("images", &ProxyEvent::images),
        json::optional("files", &ProxyEvent::files),
        json::optional("assetBytes", &ProxyEvent::asset_bytes),
        json::optional("assetBytesAfter", &ProxyEvent::asset_bytes_after),
        json::optional("threadHash", &ProxyEvent::thread_hash),
        json::optional("requestKind", &ProxyEvent::request_kind),
        json::optional("routingReason", &ProxyEvent::routing_reason),
        json::optional("status", &ProxyEvent::status),
        json::optional("assetsMs", &ProxyEvent::assets_ms),
        json::optional("gwMs", &ProxyEvent::gw_ms),
        json::optional("upMs", &ProxyEvent::up_ms),
        json::optional("readyMs", &ProxyEvent::ready_ms),
        json::optional("ttfbMs", &ProxyEvent::ttfb_ms),
        json::optional("durMs", &ProxyEvent::dur_ms),
        json::optional("bytesOut", &ProxyEvent::bytes_out),
        json::optional("tokensOut", &ProxyEvent::tokens_out),
        json::optional("inputTokens", &ProxyEvent::input_tokens),
        json::optional("cachedTokens", &ProxyEvent::cached_tokens),
        json::optional("uploadMs", &ProxyEvent::upload_ms),
        json::optional("requestId", &ProxyEvent::request_id),
        json::optional("upstreamRequestId", &ProxyEvent::upstream_request_id),
        json::optional("error", &ProxyEvent::error),
        json::optional("failure", &ProxyEvent::failure),
        json::optional("upstreamId", &ProxyEvent::upstream_id),
        json::optional("upstreamLabel", &ProxyEvent::upstream_label),
        json::optional("model", &ProxyEvent::model),
        json::optional("reasoningEffort", &ProxyEvent::reasoning_effort),
    };
};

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
    // Called with the "end" event of every request. It must not wait.
    using Log = std::function<void(const ProxyEvent&)>;

    // Without an application, as in tests, no page is told.
    explicit EventSink(App* app, Log log = {});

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
    Log log_;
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
