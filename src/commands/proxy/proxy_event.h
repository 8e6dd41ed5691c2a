#pragma once

#include <functional>

#include "base/json/records.h"

// The events with which the proxy reports its requests to the page and to the request log.
namespace desktop_lib::commands::codex_http_proxy {

enum class ProxyEventKind { start, phase, progress, end };
constexpr auto json_names(ProxyEventKind) {
    return std::array{
        json::named("start", ProxyEventKind::start),
        json::named("phase", ProxyEventKind::phase),
        json::named("progress", ProxyEventKind::progress),
        json::named("end", ProxyEventKind::end),
    };
}

enum class ProxyPhase {
    preparing,
    processing_assets,
    waiting_response,
    waiting_network,  // No connection. The proxy keeps trying.
    receiving,
    reasoning,
    writing,
};
constexpr auto json_names(ProxyPhase) {
    return std::array{
        json::named("preparing", ProxyPhase::preparing),
        json::named("processing_assets", ProxyPhase::processing_assets),
        json::named("waiting_response", ProxyPhase::waiting_response),
        json::named("waiting_network", ProxyPhase::waiting_network),
        json::named("receiving", ProxyPhase::receiving),
        json::named("reasoning", ProxyPhase::reasoning),
        json::named("writing", ProxyPhase::writing),
    };
}

// Why a request has failed. The page, the request log and Codex get this value. After several
// failures in a row whose names begin with "net_", Korvel looks for another route to its service.
enum class ProxyFailure {
    net_dns,
    net_tls,
    net_refused,
    net_timeout,
    net_unreachable,
    stream_interrupted,
    client_aborted,
    read_limit,  // The body is too large for the proxy.
    too_large,   // The body is too large for Korvel's service.
    compaction_failed,
};
constexpr auto json_names(ProxyFailure) {
    return std::array{
        json::named("net_dns", ProxyFailure::net_dns),
        json::named("net_tls", ProxyFailure::net_tls),
        json::named("net_refused", ProxyFailure::net_refused),
        json::named("net_timeout", ProxyFailure::net_timeout),
        json::named("net_unreachable", ProxyFailure::net_unreachable),
        json::named("stream_interrupted", ProxyFailure::stream_interrupted),
        json::named("client_aborted", ProxyFailure::client_aborted),
        json::named("read_limit", ProxyFailure::read_limit),
        json::named("too_large", ProxyFailure::too_large),
        json::named("compaction_failed", ProxyFailure::compaction_failed),
    };
}

// An event about one request. Each forwarded request has one "start" and one "end" event. Between
// them, "phase" events report its next stage, and "progress" events how much of the response has
// arrived.
struct ProxyEvent {
    std::uint64_t id = 0;
    ProxyEventKind kind = ProxyEventKind::start;
    std::optional<ProxyPhase> phase;
    std::uint64_t at_ms = 0;
    std::string method, path;
    std::uint64_t bytes_in = 0;               // The body's size as Codex sent it.
    std::optional<std::uint64_t> bytes_sent;  // The body's size as the proxy sent it.
    std::optional<std::string> encoding;
    // How many pictures and files of the request the proxy has uploaded separately, and their total
    // size before and after it made the pictures smaller.
    std::optional<std::uint32_t> images, files;
    std::optional<std::uint64_t> asset_bytes, asset_bytes_after;
    std::optional<std::string> thread_hash, request_kind;
    std::optional<std::string> routing_reason;
    std::optional<std::uint16_t> status;
    std::optional<std::uint64_t> assets_ms;
    std::optional<std::uint64_t> gw_ms, up_ms;  // How long the gateway and the model took.
    std::optional<std::uint64_t> ready_ms;      // Until the request could be sent.
    std::optional<std::uint64_t> ttfb_ms;       // Until the head of the response.
    std::optional<std::uint64_t> dur_ms;
    std::optional<std::uint64_t> bytes_out, tokens_out;
    std::optional<std::uint64_t> input_tokens, cached_tokens;
    std::optional<std::uint64_t> upload_ms;
    std::optional<std::string> request_id, upstream_request_id;
    std::optional<std::string> error;
    std::optional<ProxyFailure> failure;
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

// A function that gets the "end" event of every request. It must not block.
using EventLog = std::function<void(const ProxyEvent&)>;

}  // namespace desktop_lib::commands::codex_http_proxy
