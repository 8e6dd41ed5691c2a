#include "commands/proxy/codex_http_proxy/forwarding.h"

#include <expected>

#include "base/crypto.h"
#include "base/text.h"
#include "commands/network/network_route/network_route.h"
#include "commands/proxy/codex_http_proxy/gate.h"
#include "commands/proxy/codex_http_proxy/paths.h"
#include "commands/proxy/codex_http_proxy/patience.h"
#include "commands/proxy/codex_http_proxy/response.h"
#include "commands/proxy/codex_http_proxy/shared.h"
#include "commands/proxy/codex_http_proxy/tool_fallback.h"

namespace desktop_lib::commands::codex_http_proxy {

using namespace std::chrono_literals;

namespace {

constexpr std::size_t most_forwarded = 64 << 20;
constexpr std::size_t least_compressed = 1024;
constexpr std::size_t least_timed = 64 << 10;

// The type of the error if the proxy doesn't know Korvel's service.
constexpr auto not_ready = "proxy_not_ready";

// ---- Choosing the destination

struct Destination {
    ProxyUpstreamConfig upstream;
    bool is_relay_service = false;  // If false, this is Korvel's service.
    std::optional<network_route::RouteToken> route = std::nullopt;  // To Korvel's service.
    std::optional<std::string> model;  // The name to write into the body.
};

std::expected<Destination, Refusal> choose_destination(ProxyShared& proxy,
                                                       IncomingRequest& request) {
    const bool is_post = request.known.method == "POST";
    std::optional<CatalogMatch> match;
    RouteDecision decision;
    if (!request.fallback_retry) {
        if (is_post && is_codex_model_path(request.path)) {
            match = proxy.catalog_routes.with(
                [&](const auto& routes) { return resolve_catalog_route(routes, request.model); });
        }
        decision = resolve_route(proxy, request, match);
    }

    std::optional<ProxyUpstreamConfig> chosen = match ? match->upstream : decision.upstream;
    switch (decision.kind) {
        using enum RouteDecision::Kind;
        case unavailable:
            return std::unexpected(Refusal{409, "tool_route_unavailable", decision.message});
        case image_turn:
            request.known.routing_reason = "tool_route_image_turn";
            break;
        case unassociated:
            request.known.routing_reason = "tool_route_unassociated_default";
            break;
        case session:
            break;
        case none:
            if (!match && !request.fallback_retry) chosen = proxy.upstream_override.copy();
    }

    Destination destination{.is_relay_service = chosen.has_value()};
    if (!destination.is_relay_service) {
        destination.route = network_route::request_route();
        chosen = proxy.upstream.copy();
        if (!chosen) {
            return std::unexpected(
                Refusal{503, not_ready, "Korvel：请在 Korvel 应用中登录后再继续使用。"});
        }
        if (destination.route) chosen->base_url = destination.route->origin + "/v1";
    }
    if (match) chosen->model_override = match->model;
    destination.upstream = std::move(*chosen);
    const auto& model = destination.upstream.model_override;
    const bool names_model =
        is_codex_model_path(request.path) && (match || !is_tool_path(request.path));
    if (is_post && names_model && model && !model->empty()) destination.model = model;
    if (destination.is_relay_service) {
        request.known.upstream_id = destination.upstream.relay_id;
        request.known.upstream_label = destination.upstream.label;
    }
    return destination;
}

// ---- The request to the upstream

http::Body with_model(const IncomingRequest& request, const Content& content,
                      const std::string& model) {
    if (request.form) return http::body_of(request.form->with_model(model));
    if (!content.string({"model"})) return content.bytes;
    const auto& json = *content.json;
    return http::body_of(json.write_sorted({{json.root()["model"], json::quoted(model)}}));
}

// Returns whether a header is not forwarded, because it concerns only the connection to Codex, or
// because the proxy sends its own value.
bool stays_here(std::string_view name) {
    constexpr std::string_view names[] = {
        "te",
        "host",
        "expect",
        "trailer",
        "upgrade",
        "x-api-key",
        "connection",
        "keep-alive",
        "authorization",
        "content-length",
        "accept-encoding",
        "proxy-connection",
        "transfer-encoding",
        "proxy-authenticate",
        "proxy-authorization",
    };
    static const auto client_headers = network_route::client_headers();
    return client_headers.find(name) ||
           std::ranges::any_of(names, [&](auto known) { return http::same_name(name, known); });
}

// Returns whether a header is only for Korvel's own service. The proxy doesn't send such headers to
// other model services.
bool is_for_korvels_service(std::string_view name) {
    return http::same_name(name.substr(0, 9), "x-korvel-") ||
           http::same_name(name, "x-openai-actor-authorization");
}

http::Headers outgoing_headers(const http::Headers& received, const Destination& destination,
                               bool compressed) {
    http::Headers headers;
    for (const auto& [name, value] : received) {
        if (stays_here(name) || (destination.is_relay_service && is_for_korvels_service(name)))
            continue;
        headers.add(name, value);
    }
    headers.add("authorization", "Bearer " + destination.upstream.api_key);
    if (!destination.is_relay_service) {
        for (const auto& [name, value] : network_route::client_headers()) headers.add(name, value);
    }
    if (compressed) headers.add("x-korvel-encoding", "zstd");
    return headers;
}

std::string url_of(const ProxyUpstreamConfig& upstream, std::string_view target) {
    const auto base = without_trailing_slashes(text::trim(upstream.base_url));
    return fmt::format("{}{}", base, strip_v1_if_base_carries_it(base, target));
}

}  // namespace

// ---- Failures

std::string err_chain(const http::RequestError& error) {
    const auto count = std::min<std::size_t>(5, error.causes.size());
    return fmt::format("{}", fmt::join(std::span(error.causes).first(count), " ← "));
}

// ---- Sending the request

namespace {

struct Outgoing {
    http::Body body;
    // The body for the default upstream, in case the chosen upstream can't serve the request. Null
    // if there is no second attempt.
    http::Body second_try;
    // The body of a request to a model, null for other requests. If the model service can't decrypt
    // some parts of the conversation, the proxy replaces these parts and sends the body again.
    http::Body conversation;
    deepseek_compaction::Prepared compaction;
};

deepseek_compaction::Service compacting_service(const Destination& destination,
                                                std::string_view model) {
    using enum deepseek_compaction::Service;
    const auto& upstream = destination.upstream;
    const bool is_account = upstream.api_key.starts_with(account_key_start);
    if (!destination.is_relay_service || is_account) return native;
    return deepseek_compaction::supports(upstream.base_url, model) ? deepseek : other;
}

// Codex asks the model service to compact long threads. Changes the request if the service can't do
// that, or can't read a thread that was compacted earlier (see deepseek_compaction.h). Returns a
// Refusal if no change helps.
Task<std::optional<Refusal>> prepare_compaction(const IncomingRequest& request,
                                                const Destination& destination,
                                                std::string_view model, const Content& before_model,
                                                Outgoing& outgoing) {
    // Compacted parts can't be found in a compressed body, so forward it as it is.
    if (request.exchange.headers().find("content-encoding")) co_return std::nullopt;
    const auto service = compacting_service(destination, model);
    const auto* known = before_model.json ? &*before_model.json : nullptr;
    try {
        // With the parsed body (`known`), `prepare` usually sees at once that nothing has to
        // change. So pass a size of 0, with which `work_on` doesn't switch to another thread.
        const bool is_quick = known && service != deepseek_compaction::Service::deepseek;
        outgoing.compaction = co_await work_on(is_quick ? 0 : outgoing.body->size(), [&] {
            return deepseek_compaction::prepare(*outgoing.body, service, known);
        });
    } catch (const deepseek_compaction::CompactionFailure& failure) {
        co_return Refusal{422, failure.code, failure.message(), ProxyFailure::compaction_failed};
    }
    if (auto& body = outgoing.compaction.body) outgoing.body = http::body_of(std::move(*body));
    co_return std::nullopt;
}

// Prepares the body for the destination, in several steps. If no step has to change it, the
// client's bytes are sent as they are.
Task<std::expected<Outgoing, Refusal>> prepare(ProxyShared& proxy, IncomingRequest& request,
                                               const Destination& destination,
                                               EndEventGuard& running) {
    auto& known = running.known;
    const bool is_post = known.method == "POST";
    std::optional<GatewayCaps> caps;
    if (!destination.is_relay_service) {
        caps = proxy.gateway_caps.copy();
        if (caps && caps->probed_base != destination.upstream.base_url) caps.reset();
    }

    auto content = std::exchange(request.content, {});
    const bool is_conversation = is_post && is_responses_path(request.path);
    if (is_conversation) {
        co_await make_readable(proxy, destination.upstream.api_key, content);
    }
    if (is_conversation && caps && (caps->image_presign || caps->file_presign)) {
        co_await replace_assets_with_urls(proxy, destination.upstream, *caps, content, running);
    }
    Outgoing outgoing{.body = content.bytes,
                      .conversation = is_conversation && content.json ? content.bytes : nullptr};
    if (destination.model) {
        outgoing.body = co_await work_on(
            known.bytes_in, [&] { return with_model(request, content, *destination.model); });
    }
    request.form.reset();
    if (is_conversation) {
        auto refusal = co_await prepare_compaction(request, destination, known.model.value_or(""),
                                                   content, outgoing);
        if (refusal) co_return std::unexpected(std::move(*refusal));
    }
    if (tool_fallback::eligible(proxy, request, destination.is_relay_service)) {
        outgoing.second_try = outgoing.body;
    }

    auto& body = outgoing.body;
    if (!destination.is_relay_service && body->size() > most_forwarded) {
        auto refusal = too_large(ProxyFailure::too_large);
        refusal.error = fmt::format("payload_too_large: {} bytes after asset rewrite (raw {})",
                                    body->size(), known.bytes_in);
        co_return std::unexpected(std::move(refusal));
    }
    if (is_post && caps && caps->zstd && body->size() >= least_compressed) {
        auto smaller =
            co_await work_on(body->size(), [&] { return crypto::compress_zstd(*body, 3); });
        if (smaller.size() < body->size()) {
            body = http::body_of(std::move(smaller));
            known.encoding = "zstd";
        }
    }
    known.bytes_sent = body->size();
    co_return outgoing;
}

// Sends the request and waits for the head of the response.
Task<std::expected<std::unique_ptr<http::Stream>, http::RequestError>> send(
    ProxyShared& proxy, const http::Exchange& exchange, const Destination& destination,
    http::Body body, bool compressed, std::function<bool(const http::RequestError&)> keep_trying) {
    http::Request request{.method = exchange.method(),
                          .url = url_of(destination.upstream, exchange.target()),
                          .headers = outgoing_headers(exchange.headers(), destination, compressed),
                          .body = std::move(body),
                          .keep_trying = std::move(keep_trying)};
    try {
        co_return co_await proxy.client.open(std::move(request));
    } catch (const http::RequestError& error) {
        co_return std::unexpected(error);
    }
}

// Returns the kind of failure, which Korvel's page explains to the user. After several network
// failures in a row, Korvel also looks for another route to its service.
ProxyFailure classify_send_failure(const http::RequestError& error) {
    using enum ProxyFailure;
    if (error.timed_out) return net_timeout;
    if (error.unknown_host) return net_dns;
    if (error.tls_failed) return net_tls;
    if (error.refused) return net_refused;
    return net_unreachable;
}

// Handles a request that `admit` has accepted.
Task<void> forward_admitted(ProxyShared& proxy, IncomingRequest& request);

// Sends the request again, to the default upstream. It counts as a new request.
Task<void> try_again(ProxyShared& proxy, http::Exchange& exchange, http::Body body) {
    auto request = describe(proxy, exchange);
    request.fallback_retry = true;
    co_await take_body(request, std::move(body));
    co_await forward_admitted(proxy, request);
}

// Sends the request to the destination and passes the response on to the client.
Task<void> send_and_respond(ProxyShared& proxy, IncomingRequest& request,
                            const Destination& destination, EndEventGuard& running) {
    auto& exchange = request.exchange;
    auto& known = running.known;
    auto outgoing = co_await prepare(proxy, request, destination, running);
    if (!outgoing) co_return co_await end_with(running, exchange, std::move(outgoing.error()));
    known.ready_ms = running.age_ms();
    running.show_phase(ProxyPhase::waiting_response);

    const auto report = [&](std::optional<ProxyFailure> failure) {
        auto* app = proxy.sink.app();
        if (!app) return;
        const auto code = json::encode(failure);
        network_route::model_result(*app, destination.route,
                                    failure ? std::optional(code.text()) : std::nullopt);
    };
    const auto keep_trying = [&](const http::RequestError& error) {
        if (!can_wait(exchange.headers()) || outgoing->second_try) return false;
        // If requests now go to another upstream, stop waiting for this one. Codex gets the error
        // and repeats the request, which then goes to the new upstream.
        const auto now = choose_destination(proxy, request);
        if (!now || now->upstream != destination.upstream) return false;
        known.failure = classify_send_failure(error);
        known.error = "upstream_unreachable: " + err_chain(error);
        report(*known.failure);
        running.show_phase(ProxyPhase::waiting_network);
        return true;
    };

    auto response = co_await send(proxy, exchange, destination, std::move(outgoing->body),
                                  known.encoding.has_value(), keep_trying);
    const auto code =
        response ? std::nullopt : std::optional(classify_send_failure(response.error()));
    report(code);
    if (!response) {
        const auto& error = response.error();
        if (outgoing->second_try && error.connecting) {
            known.status = 502;
            known.error = "tool_fallback_connect: " + err_chain(error);
            known.failure = code;
            running.end();
            co_return co_await try_again(proxy, exchange, std::move(outgoing->second_try));
        }
        co_return co_await end_with(
            running, exchange,
            {502, "upstream_unreachable", "本地代理无法连接服务器，请检查网络后重试", code,
             "upstream_unreachable: " + err_chain(error)});
    }
    known.ttfb_ms = running.age_ms();
    if (outgoing->conversation &&
        co_await learn_from_refusal(proxy, request.turn, destination.upstream.api_key,
                                    outgoing->conversation, *response)) {
        // Send the request again: `prepare` now replaces the parts that the service couldn't read.
        response->reset();
        known.encoding = std::nullopt;
        co_await take_body(request, std::move(outgoing->conversation));
        co_return co_await send_and_respond(proxy, request, destination, running);
    }
    outgoing->conversation = nullptr;
    known.error = std::nullopt;
    known.failure = std::nullopt;
    if (known.bytes_sent >= least_timed && (*response)->upload_time) {
        known.upload_ms = (*response)->upload_time->count();
    }
    record_head(running, **response);

    if (outgoing->second_try) {
        if (auto reason = co_await tool_fallback::inspect_rejection(*response)) {
            known.error = std::move(reason);
            running.end();
            response->reset();
            co_return co_await try_again(proxy, exchange, std::move(outgoing->second_try));
        }
    }
    if (outgoing->compaction.is_compaction && (*response)->status / 100 == 2) {
        co_return co_await pass_compacted(running, exchange, **response, outgoing->compaction);
    }
    co_await pass_response(proxy, running, exchange, std::move(*response),
                           destination.is_relay_service);
}

Task<void> forward_admitted(ProxyShared& proxy, IncomingRequest& request) {
    auto destination = choose_destination(proxy, request);
    // Until Korvel's server has answered, the proxy may know only the user's relay services. Hold
    // the turns that are for Korvel's service, because Codex ends a turn after half a minute of
    // errors.
    while (!destination && destination.error().type == not_ready &&
           can_wait(request.exchange.headers())) {
        co_await sleep_for(200ms);
        destination = choose_destination(proxy, request);
    }
    if (!destination) {
        emit_end(proxy.sink, request.known, destination.error().status, destination.error().type);
        co_return co_await refuse(request.exchange, destination.error());
    }
    request.known.model = stat_model_name(destination->model ? destination->model : request.model);
    // Copy `request.known` instead of moving it: during an outage, `choose_destination` uses it
    // again.
    EndEventGuard running(proxy.sink, proxy.stats, request.known);
    co_await send_and_respond(proxy, request, *destination, running);
}

}  // namespace

Task<void> forward(ProxyShared& proxy, http::Exchange& exchange) {
    auto request = co_await admit(proxy, exchange);
    if (request) co_await forward_admitted(proxy, *request);
}

}  // namespace desktop_lib::commands::codex_http_proxy
