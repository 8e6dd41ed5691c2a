#include "commands/proxy/codex_http_proxy/response.h"

#include "base/text.h"
#include "commands/proxy/codex_http_proxy/forwarding.h"
#include "commands/proxy/codex_http_proxy/metering.h"
#include "commands/proxy/codex_http_proxy/shared.h"

namespace desktop_lib::commands::codex_http_proxy {

namespace {

std::optional<std::string> text_header(const http::Headers& headers, std::string_view name) {
    const auto value = visible_header(headers, name);
    return value ? std::optional<std::string>(*value) : std::nullopt;
}

http::Headers response_headers(const http::Headers& received) {
    constexpr std::string_view framing[] = {"connection", "keep-alive", "content-length",
                                            "transfer-encoding"};
    http::Headers headers;
    for (const auto& [name, value] : received) {
        if (std::ranges::none_of(framing, [&](auto own) { return http::same_name(name, own); })) {
            headers.add(name, value);
        }
    }
    return headers;
}

// Reads the headers that only Korvel's service sends. If they contain a message about the user's
// account, reports it to the page. Returns an object that looks for such messages in the response's
// body.
RiskNotice read_gateway_headers(ProxyShared& proxy, ProxyEvent& known,
                                const http::Stream& response) {
    const auto code = visible_header(response.headers, "x-korvel-gate");
    if (code && proxy.gate_notice.observe(*code)) {
        ProxyGateEvent event{.code = std::string(*code), .request_id = known.request_id};
        if (auto other = parse_model_substitution(
                visible_header(response.headers, "x-korvel-model-substitution"))) {
            event.from_model = std::move(other->from_model);
            event.to_model = std::move(other->to_model);
        }
        proxy.sink.emit_gate(event);
    }
    if (const auto timing = parse_gateway_timing(
            visible_header(response.headers, "x-korvel-timing").value_or(""))) {
        known.gw_ms = timing->gw_ms;
        known.up_ms = timing->up_ms;
    }
    const auto type = visible_header(response.headers, "content-type").value_or("");
    const bool is_event_stream =
        http::same_name(text::trim(type.substr(0, type.find(';'))), "text/event-stream");
    return {proxy.sink, proxy.gate_notice, RiskScanner(response.status, is_event_stream),
            known.request_id, code.has_value()};
}

}  // namespace

void record_head(EndEventGuard& running, const http::Stream& response) {
    auto& known = running.known;
    running.show_phase(ProxyPhase::receiving);
    running.answered = true;
    known.status = response.status;
    known.request_id = text_header(response.headers, "x-request-id");
    known.upstream_request_id = text_header(response.headers, "x-upstream-request-id");
    known.phase = ProxyPhase::receiving;
    known.bytes_out = 0;
    known.tokens_out = 0;
}

Task<void> pass_response(ProxyShared& proxy, EndEventGuard& running, http::Exchange& exchange,
                         std::unique_ptr<http::Stream> response, bool from_relay_service) {
    auto& known = running.known;
    std::optional<RiskNotice> notice;
    if (!from_relay_service) notice.emplace(read_gateway_headers(proxy, known, *response));

    co_await exchange.begin_response(response->status, response_headers(response->headers));
    Meter meter(running);
    std::optional<http::RequestError> failure;
    std::string_view last_piece;
    try {
        while (const auto piece = co_await response->read()) {
            // Hold the last piece back, to send it together with the end of the response.
            if (response->ended()) {
                last_piece = *piece;
            } else {
                co_await exchange.write(*piece);
            }
            meter.take(*piece);
            if (notice) notice->take(*piece);
            if (response->ended()) break;
        }
    } catch (const http::RequestError& error) {
        failure = error;
    }
    if (failure) {
        known.error = "upstream_stream_interrupted: " + err_chain(*failure);
        known.failure = ProxyFailure::stream_interrupted;
        running.end();
        // Break the connection, or the client would take the response for complete.
        exchange.cut();
        co_return;
    }
    if (notice) notice->finish();
    meter.finish();
    running.end();
    co_await exchange.finish(last_piece);
}

Task<void> pass_compacted(EndEventGuard& running, http::Exchange& exchange, http::Stream& response,
                          const deepseek_compaction::Prepared& request) {
    std::optional<deepseek_compaction::ConvertedAnswer> converted;
    std::optional<Refusal> refusal;
    try {
        converted = co_await deepseek_compaction::collect(response, request);
    } catch (const deepseek_compaction::CompactionFailure& failure) {
        const bool is_deepseek = request.service == deepseek_compaction::Service::deepseek;
        refusal = Refusal{502, failure.code,
                          is_deepseek ? failure.message()
                                      : "当前服务未能完成会话压缩，原有记录已保留。请稍后重试。",
                          ProxyFailure::compaction_failed};
    }
    if (refusal) co_return co_await end_with(running, exchange, std::move(*refusal));

    auto headers = response_headers(response.headers);
    for (const auto* old : {"content-type", "content-encoding", "etag"}) headers.remove(old);
    headers.add("content-type", std::string(converted->content_type));
    auto& known = running.known;
    known.bytes_out = converted->body.size();
    known.input_tokens = converted->input_tokens;
    known.cached_tokens = converted->cached_tokens;
    known.tokens_out = converted->output_tokens.value_or(0);
    running.end();
    co_await exchange.respond(response.status, std::move(headers), std::move(converted->body));
}

Task<void> end_with(EndEventGuard& running, http::Exchange& exchange, Refusal refusal) {
    running.known.status = refusal.status;
    running.known.error = refusal.error.empty() ? refusal.type : refusal.error;
    running.known.failure = refusal.failure;
    running.end();
    co_await refuse(exchange, std::move(refusal));
}

}  // namespace desktop_lib::commands::codex_http_proxy
