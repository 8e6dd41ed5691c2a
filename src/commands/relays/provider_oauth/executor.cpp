#include "commands/relays/provider_oauth/executor.h"

#include "base/log.h"
#include "base/text.h"
#include "base/url.h"
#include "commands/network/network_proxy/network_proxy.h"
#include "commands/relays/provider_oauth/auth.h"
#include "commands/relays/provider_oauth/response.h"
#include "deployment.h"
#include "net/retry.h"

namespace desktop_lib::commands::provider_oauth {

using json::Object;
using json::Value;
using namespace std::chrono_literals;

namespace {

constexpr std::size_t most_bytes = 64 << 20, most_undecided = 65'536;

constexpr auto broken_off = "供应商响应提前结束，请检查任务状态后再决定是否重试。";
constexpr auto not_done = "供应商未能完成本次请求，请检查任务状态后重试。";
constexpr auto no_stream = "供应商返回的流式响应格式不正确。";

// ---- Sending the request

Task<std::unique_ptr<http::Stream>> send(const Account& account, const PreparedRequest& request) {
    static const http::Client client = [] {
        auto options = network_proxy::builder();
        options.connect_timeout = 15s;
        options.timeout = 600s;
        return http::Client(std::move(options));
    }();
    http::Request upstream{
        .method = "POST",
        .url = deployment::outside(auth::codex_backend()) + std::string(path_of(request.endpoint)),
        .headers =
            upstream_headers(account, request.headers, request.endpoint == Endpoint::responses)};
    if (request.endpoint == Endpoint::models) {
        upstream.method = "GET";
        upstream.url += "?" + form_encoded({{"client_version", request.announced_version}});
    } else {
        upstream.body = http::body_of(json::write(request.body, json::Keys::sorted));
    }
    try {
        co_return co_await client.open(std::move(upstream));
    } catch (const http::RequestError& error) {
        log_line("provider oauth execution transport failed: timeout={}, connect={}",
                 error.timed_out, error.connecting);
        auth::fail(error);
    }
}

// Returns the response of ChatGPT's backend. If the backend refuses the account's token, tries
// again with a new one.
Task<std::unique_ptr<http::Stream>> send_with_valid_token(Manager& manager,
                                                          const OwnedBinding& binding,
                                                          const PreparedRequest& request) {
    auto account = co_await manager.valid_account(binding);
    auto response = co_await send(account, request);
    if (response->status != 401) co_return response;
    response.reset();
    account = co_await manager.valid_account_after_rejection(binding, account.access_token);
    co_return co_await send(account, request);
}

Task<std::unique_ptr<http::Stream>> send_when_reachable(Manager& manager,
                                                        const OwnedBinding& binding,
                                                        const PreparedRequest& request) {
    for (RetryPause pause;; co_await pause.next()) {
        try {
            co_return co_await send_with_valid_token(manager, binding, request);
        } catch (const Unreachable&) {
            if (!request.can_wait) throw;
        }
    }
}

// A response of ChatGPT's backend. `is_event_stream` has to read the beginning of the response,
// which `read` then returns first.
class Upstream {
 public:
    explicit Upstream(std::unique_ptr<http::Stream> response) : response_(std::move(response)) {}

    int status() const { return response_->status; }
    bool ok() const { return status() >= 200 && status() <= 299; }
    http::Headers headers() const { return session_headers(response_->headers); }
    http::Stream& stream() { return *response_; }

    // Returns the next piece, or nothing at the end. The piece is valid until the next call.
    Task<std::optional<std::string_view>> read() {
        if (!seen_.empty()) {
            piece_ = std::exchange(seen_, "");
            co_return piece_;
        }
        co_return co_await read_more();
    }

    Task<std::string> read_whole() {
        std::string body;
        while (const auto piece = co_await read()) {
            if (body.size() + piece->size() > most_bytes) throw Failure("模型响应过大。");
            body += *piece;
        }
        co_return body;
    }

    // Returns whether the response is a stream of events, even if its content type doesn't say so.
    Task<bool> is_event_stream() {
        const auto type = text::lower_ascii(response_->headers.get("content-type"));
        if (type.contains("text/event-stream")) co_return true;
        for (;;) {
            const auto start = std::min(seen_.find_first_not_of("\t\n\f\r "), seen_.size());
            const auto rest = std::string_view(seen_).substr(start);
            for (const auto* field : {"data:", "event:", "id:", "retry:", ":"}) {
                if (rest.starts_with(field)) co_return true;
            }
            if (rest.starts_with('{') || rest.starts_with('[') || rest.size() > 5) co_return false;
            if (seen_.size() > most_undecided) throw Failure(no_stream);
            const auto piece = co_await read_more();
            if (!piece) co_return false;
            seen_ += *piece;
        }
    }

 private:
    Task<std::optional<std::string_view>> read_more() {
        try {
            co_return co_await response_->read();
        } catch (const http::RequestError&) {
            throw Failure(broken_off);
        }
    }

    std::unique_ptr<http::Stream> response_;
    std::string seen_, piece_;
};

// ---- Answering the client

Task<void> respond_json(http::Exchange& exchange, int status, http::Headers headers,
                        const Value& body) {
    headers.set("content-type", "application/json");
    co_await exchange.respond(status, std::move(headers), json::write(body, json::Keys::sorted));
}

http::Headers stream_headers(http::Headers headers) {
    headers.set("content-type", "text/event-stream");
    headers.set("cache-control", "no-cache");
    return headers;
}

Task<void> respond_with_models(Upstream& upstream, http::Exchange& exchange) {
    const auto reply = co_await auth::read_json(upstream.stream());
    json::Array list;
    for (const auto& id : models(reply.value)) {
        list.push_back(Object{{"id", id}, {"object", "model"}});
    }
    co_await respond_json(exchange, 200, upstream.headers(),
                          Object{{"object", "list"}, {"data", std::move(list)}});
}

Task<void> respond_whole(Upstream& upstream, http::Exchange& exchange) {
    const auto body = json::try_parse(co_await upstream.read_whole());
    if (!body) throw Failure("供应商返回的结果格式不正确。");
    if (!body->object() || !(*body)["error"].is_null()) throw Failure(not_done);
    co_await respond_json(exchange, 200, upstream.headers(), *body);
}

// Answers the client if the backend has sent a single JSON value instead of a stream.
Task<void> respond_unstreamed(Upstream& upstream, const PreparedRequest& request,
                              http::Exchange& exchange) {
    const auto parsed = json::try_parse(co_await upstream.read_whole());
    if (!parsed) throw Failure(no_stream);
    const auto& body = *parsed;
    const bool has_failed = has_json_error(body);
    if (request.endpoint != Endpoint::responses) throw Failure(has_failed ? not_done : no_stream);

    const bool is_response =
        body["object"] == Value("response") && body["status"] == Value("completed");
    if (!has_failed && !is_response) throw Failure(no_stream);
    if (request.stream_requested) {
        co_await exchange.respond(
            200, stream_headers(upstream.headers()),
            has_failed ? failed_stream(body, upstream.status()) : completed_stream(body));
    } else if (has_failed) {
        co_await respond_json(exchange, 502, {},
                              error_body(upstream_error_details(body, upstream.status())));
    } else {
        co_await respond_json(exchange, 200, upstream.headers(), body);
    }
}

// Answers a client that doesn't want a stream. The last event of the backend's stream contains the
// whole response.
Task<void> respond_collected(Upstream& upstream, http::Exchange& exchange) {
    http::EventDecoder decoder(longest_event(false));
    while (const auto piece = co_await upstream.read()) {
        for (const auto& received : decoder.push(*piece)) {
            auto event = event_value(received);
            if (!event || !sanitize_event(*event)) continue;
            const auto& response = (*event)["response"];
            const auto* type = (*event)["type"].string();
            const bool is_end = *type == "response.completed" || *type == "response.done";
            if (is_end && response.object() && !terminal_failed(*event)) {
                co_return co_await respond_json(exchange, 200, upstream.headers(), response);
            }
            co_return co_await respond_json(
                exchange, 502, {}, error_body(upstream_error_details(*event, upstream.status())));
        }
    }
    log_line("provider oauth response missing terminal event");
    throw Failure(broken_off);
}

Task<void> pass_events(Upstream& upstream, const PreparedRequest& request,
                       http::Exchange& exchange) {
    std::optional<std::uint64_t> images;
    if (makes_images(request.endpoint)) {
        images = std::max<std::uint64_t>(request.body["n"].unsigned_integer().value_or(1), 1);
    }
    EventRelay events(images);
    co_await exchange.begin_response(200, stream_headers(upstream.headers()));
    while (!events.ended()) {
        std::string frames;
        try {
            const auto piece = co_await upstream.read();
            frames = piece ? events.push(*piece) : events.interrupt();
        } catch (const Failure&) {
            frames = events.interrupt();
        }
        if (!frames.empty()) co_await exchange.write(frames);
    }
    co_await exchange.finish();
}

Task<void> pass_refusal(Upstream& upstream, http::Exchange& exchange) {
    log_line("provider oauth model request rejected: HTTP {}", upstream.status());
    const auto body = json::try_parse(co_await upstream.read_whole()).value_or(Value());
    co_await respond_json(exchange, upstream.status(), upstream.headers(),
                          error_body(upstream_error_details(body, upstream.status())));
}

}  // namespace

Task<void> execute(Manager& manager, OwnedBinding binding, PreparedRequest request,
                   http::Exchange& exchange) {
    Upstream upstream(co_await send_when_reachable(manager, binding, request));
    if (!upstream.ok()) co_return co_await pass_refusal(upstream, exchange);
    if (request.endpoint == Endpoint::models) {
        co_return co_await respond_with_models(upstream, exchange);
    }
    const bool streams = request.endpoint == Endpoint::responses ||
                         (makes_images(request.endpoint) && request.stream_requested);
    if (!streams) co_return co_await respond_whole(upstream, exchange);
    if (!co_await upstream.is_event_stream()) {
        co_return co_await respond_unstreamed(upstream, request, exchange);
    }
    if (request.stream_requested) co_return co_await pass_events(upstream, request, exchange);
    co_await respond_collected(upstream, exchange);
}

}  // namespace desktop_lib::commands::provider_oauth
