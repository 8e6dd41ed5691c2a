#pragma once

#include "commands/proxy/codex_http_proxy/server.h"
#include "commands/proxy/codex_http_proxy/shared.h"
#include "net/http_client.h"
#include "net/http_server.h"
#include "support/patience.h"
#include "support/test_home.h"

namespace desktop_lib::commands::codex_http_proxy {

// A model service for tests. It keeps the requests that it receives, and responds as its handler
// says.
class TestUpstream {
 public:
    struct Received {
        std::string method, target;
        http::Headers headers;
        std::string body;
    };
    using Handler = std::function<Task<void>(http::Exchange&)>;

    explicit TestUpstream(Handler handler = respond_ok)
        : handler_(std::move(handler)),
          server_({.thread_name = "test-upstream"},
                  [this](auto& exchange) { return serve(exchange); }) {}

    std::string url() const { return fmt::format("http://127.0.0.1:{}/v1", server_.port()); }
    // Returns the requests that have come since the last call.
    std::vector<Received> take() {
        return received_.with([](auto& all) { return std::exchange(all, {}); });
    }

    // Returns the body of the latest request.
    std::string last_body() {
        return received_.with([](auto& all) { return all.back().body; });
    }

    // The response to requests for "/api/gateway-caps", or 404 if this is empty. `take` leaves out
    // these requests.
    Guarded<std::string> gateway_caps{"{}"};

    static Task<void> respond_ok(http::Exchange& exchange) {
        co_await exchange.respond(200, {{"content-type", "application/json"}}, R"({"ok":true})");
    }

 private:
    Task<void> serve(http::Exchange& exchange) {
        if (exchange.path() == "/api/gateway-caps") {
            const auto caps = gateway_caps.copy();
            co_return co_await exchange.respond(caps.empty() ? 404 : 200, {}, caps);
        }
        const auto body = co_await exchange.read_body(512 << 20);
        received_.with([&](auto& all) {
            all.push_back({exchange.method(), exchange.target(), exchange.headers(),
                           body.data ? *body.data : ""});
        });
        co_await handler_(exchange);
    }

    const Handler handler_;
    Guarded<std::vector<Received>> received_;
    http::Server server_;
};

// Korvel's proxy for Codex, on a free port. It passes the test's requests on to `upstream_url`.
class TestProxy {
 public:
    explicit TestProxy(const std::string& upstream_url)
        : status(start_codex_proxy(
              nullptr, {.upstream = ProxyUpstreamConfig{.base_url = upstream_url, .api_key = "key"},
                        .preferred_port = 0})) {
        wait([] { return running_proxy()->gateway_caps.copy().has_value(); }, "gateway's answer");
    }
    ~TestProxy() { stop_codex_proxy(); }

    http::Request request(std::string method, std::string_view target, std::string body = "",
                          const http::Headers& headers = {}) const {
        http::Request request{.method = std::move(method),
                              .url = fmt::format("http://127.0.0.1:{}{}", *status.port, target),
                              .headers = {{"authorization", "Bearer " + *status.local_token}}};
        for (const auto& [name, value] : headers) request.headers.add(name, value);
        if (!body.empty()) request.body = http::body_of(std::move(body));
        return request;
    }
    http::Response ask(std::string method, std::string_view target, std::string body = "",
                       const http::Headers& headers = {}) const {
        return http::Client().fetch_now(
            request(std::move(method), target, std::move(body), headers));
    }
    static EventSink& sink() { return running_proxy()->sink; }

    // Returns the events of that kind, the newest first. Waits until there are `count` of them,
    // since an event may come shortly after the client has received the response.
    std::vector<ProxyEvent> events(std::string_view kind, std::size_t count) const {
        std::vector<ProxyEvent> events;
        const auto have_come = [&] {
            events = sink().recent();
            std::erase_if(
                events, [&](const auto& event) { return json::encode(event.kind).text() != kind; });
            return events.size() == count;
        };
        wait(have_come, fmt::format("{} events of kind {}", count, kind));
        return events;
    }
    ProxyEvent last(std::string_view kind, std::size_t count = 1) const {
        return events(kind, count).front();
    }

    TestHome home;
    const CodexProxyStatus status;

 private:
    static void wait(const std::function<bool()>& come, const std::string& what) {
        if (!eventually(come)) throw Failure("nothing came: " + what);
    }
};

}  // namespace desktop_lib::commands::codex_http_proxy
