#include "commands/proxy/codex_http_proxy/events.h"

#include "base/text.h"
#include "commands/proxy/codex_http_proxy/server.h"
#include "commands/proxy/codex_http_proxy/shared.h"
#include "shell/listeners.h"

namespace desktop_lib::commands::codex_http_proxy {

namespace {

constexpr std::size_t most_recent = 100;

std::uint64_t now_ms() {
    return std::max<std::int64_t>(times::now_ms(), 0);
}

// Returns the values for the "end" event of a request that has got no response from an upstream.
ProxyEvent early_end(const ProxyEvent& known) {
    return {.id = known.id,
            .method = known.method,
            .path = known.path,
            .bytes_in = known.bytes_in,
            .thread_hash = known.thread_hash,
            .request_kind = known.request_kind,
            .routing_reason = known.routing_reason,
            .status = known.status,
            .assets_ms = known.assets_ms,
            .ready_ms = known.ready_ms,
            .dur_ms = known.dur_ms,
            .bytes_out = 0,
            .error = known.error,
            .failure = known.failure,
            .upstream_id = known.upstream_id,
            .upstream_label = known.upstream_label,
            .model = known.model,
            .reasoning_effort = known.reasoning_effort};
}

}  // namespace

std::uint64_t ms_since(times::Steady start) {
    return std::chrono::duration_cast<std::chrono::milliseconds>(times::steady_now() - start)
        .count();
}

// ---- The sink

EventSink::EventSink(App* app, EventLog log) : app_(app), log_(std::move(log)) {}

void EventSink::emit(ProxyEvent event) {
    if (log_ && event.kind == ProxyEventKind::end) log_(event);
    show(event);
    recent_.with([&](auto& recent) {
        recent.push_front(std::move(event));
        if (recent.size() > most_recent) recent.pop_back();
    });
}

void EventSink::show(const ProxyEvent& event) const {
    // Skip the work if no page is listening, since each request has many of these events.
    if (app_ && shell::listeners::any(proxy_event.name)) app_->emit(proxy_event, event);
}

void EventSink::emit_gate(const ProxyGateEvent& event) const {
    if (app_) app_->emit(gate_event, event);
}

std::vector<ProxyEvent> EventSink::recent() const {
    return recent_.with([](auto& recent) { return std::vector(recent.begin(), recent.end()); });
}

void emit_end(EventSink& sink, const ProxyEvent& known, int status, std::string error,
              std::optional<ProxyFailure> failure) {
    auto end = early_end(known);
    end.kind = ProxyEventKind::end;
    end.at_ms = now_ms();
    end.status = status;
    end.error = std::move(error);
    end.failure = failure;
    sink.emit(std::move(end));
}

// ---- A request under way

EndEventGuard::EndEventGuard(EventSink& sink, ProxyStats& stats, ProxyEvent known)
    : known(std::move(known)), sink(sink), stats_(stats) {
    ++stats_.requests_total;
    ++stats_.requests_active;
    auto start = this->known;
    start.kind = ProxyEventKind::start;
    start.phase = ProxyPhase::preparing;
    start.at_ms = now_ms();
    sink.emit(std::move(start));
    started_at_ = times::steady_now();
}

std::uint64_t EndEventGuard::age_ms() const {
    return ms_since(started_at_);
}

void EndEventGuard::show_phase(ProxyPhase phase) const {
    sink.show({.id = known.id,
               .kind = ProxyEventKind::phase,
               .phase = phase,
               .at_ms = now_ms(),
               .bytes_in = known.bytes_in,
               .bytes_sent = known.bytes_sent,
               .encoding = known.encoding,
               .images = known.images,
               .files = known.files,
               .asset_bytes = known.asset_bytes,
               .asset_bytes_after = known.asset_bytes_after,
               .assets_ms = known.assets_ms,
               .ready_ms = known.ready_ms,
               .dur_ms = age_ms(),
               .upstream_id = known.upstream_id,
               .upstream_label = known.upstream_label});
}

void EndEventGuard::show_progress(std::uint64_t since_first_piece_ms) const {
    sink.show({.id = known.id,
               .kind = ProxyEventKind::progress,
               .phase = known.phase,
               .at_ms = now_ms(),
               .bytes_in = known.bytes_in,
               .bytes_sent = known.bytes_sent,
               .encoding = known.encoding,
               .assets_ms = known.assets_ms,
               .gw_ms = known.gw_ms,
               .up_ms = known.up_ms,
               .ready_ms = known.ready_ms,
               .ttfb_ms = known.ttfb_ms,
               .dur_ms = since_first_piece_ms,
               .bytes_out = known.bytes_out,
               .tokens_out = known.tokens_out,
               .upload_ms = known.upload_ms,
               .upstream_id = known.upstream_id,
               .upstream_label = known.upstream_label});
}

void EndEventGuard::end() {
    if (std::exchange(ended_, true)) return;
    --stats_.requests_active;
    known.dur_ms = age_ms();
    // A request that ends with neither a status nor a failure was cancelled by the client. During a
    // network outage, `known.failure` is already set, so the event reports the outage.
    if (!known.status && !known.failure) known.failure = ProxyFailure::client_aborted;
    auto end = answered ? std::move(known) : early_end(known);
    end.kind = ProxyEventKind::end;
    end.at_ms = now_ms();
    sink.emit(std::move(end));
}

// ---- For the page

std::vector<ProxyEvent> codex_proxy_recent_events() {
    const auto proxy = running_proxy();
    return proxy ? proxy->sink.recent() : std::vector<ProxyEvent>();
}

std::optional<std::string> last_failure_cause() {
    for (const auto& event : codex_proxy_recent_events()) {
        if (event.kind == ProxyEventKind::end && event.error) return event.error;
    }
    return std::nullopt;
}

}  // namespace desktop_lib::commands::codex_http_proxy
