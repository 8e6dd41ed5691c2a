#include "commands/proxy/codex_http_proxy/tool_fallback.h"

#include <doctest/doctest.h>

#include <future>

#include "base/times.h"
#include "support/test_proxy.h"

using namespace desktop_lib::commands::codex_http_proxy;
using namespace korvel;
using namespace std::literals;

namespace {

std::string error(std::string_view key, std::string_view code) {
    return fmt::format(R"({{"error":{{"{}":"{}"}}}})", key, code);
}

// Makes the proxy send all requests to this relay service first.
void send_to(const std::string& url) {
    set_codex_proxy_upstream_override(ProxyUpstreamConfig{.base_url = url, .api_key = "other"});
}

}  // namespace

TEST_CASE("the default upstream gets tool requests that another can't serve") {
    struct Case {
        int status;
        std::string body;
        std::string expected;  // The logged reason. Empty if the client gets the first response.
        std::string path = "/v1/alpha/search";
    };
    const Case cases[] = {
        {429, "slow down", "tool_fallback_http_429"},
        {401, "", "tool_fallback_http_401"},
        {500, std::string(65'536, 'x'), "tool_fallback_http_500"},
        {500, std::string(65'537, 'x'), ""},
        {403, "", ""},
        {400, error("code", "unsupported_model"), "tool_fallback_unsupported"},
        {400, error("type", "not_implemented"), "tool_fallback_unsupported"},
        {400, error("code", "bad_prompt"), ""},
        {400, "no json", ""},
        {429, error("type", "content_policy_violation"), ""},
        {404, "", "", "/v1/models"},
    };
    const Case* now = nullptr;
    TestUpstream other(
        [&](http::Exchange& exchange) { return exchange.respond(now->status, {}, now->body); });
    TestUpstream main;
    for (const auto& test : cases) {
        CAPTURE(test.status);
        CAPTURE(test.body.substr(0, 100));
        now = &test;
        const TestProxy proxy(main.url());
        send_to(other.url());
        const auto response = proxy.ask("POST", test.path, R"({"model": "m"})");
        const bool again = !test.expected.empty();
        CHECK(response.status == (again ? 200 : test.status));
        CHECK(response.body == (again ? R"({"ok":true})" : test.body));
        const auto sent = main.take();
        REQUIRE(sent.size() == (again ? 1 : 0));
        const auto ends = proxy.events("end", again ? 2 : 1);
        CHECK(ends.back().status == test.status);
        CHECK(ends.back().error.value_or("") == test.expected);
        if (!again) continue;
        CHECK(sent[0].body == R"({"model": "m"})");
        CHECK(sent[0].headers.get("authorization") == "Bearer key");
        CHECK(ends.front().id == ends.back().id + 1);
    }
}

TEST_CASE("a tool request is sent twice at most, and once where the first may have counted") {
    bool outcome_unknown = false;
    TestUpstream other([&](http::Exchange& exchange) {
        return exchange.respond(
            503, {{"x-korvel-provider-outcome", outcome_unknown ? "unknown" : "failed"}}, "first");
    });
    TestUpstream main([](http::Exchange& exchange) { return exchange.respond(503, {}, "second"); });
    const TestProxy proxy(main.url());
    send_to(other.url());
    const http::Headers encoded{{"content-encoding", "zstd"}};
    CHECK(proxy.ask("POST", "/v1/images/generations", "\\u packed", encoded).body == "second");
    CHECK(other.take().size() == 1);
    const auto second = main.take();
    REQUIRE(second.size() == 1);
    CHECK(second[0].body == "\\u packed");
    CHECK(second[0].headers.get("content-encoding") == "zstd");

    outcome_unknown = true;
    CHECK(proxy.ask("POST", "/v1/images/generations", "{}").body == "first");

    // No server uses this port.
    send_to("http://127.0.0.1:1/v1");
    CHECK(proxy.ask("POST", "/v1/images/generations", "{}").body == "second");
    const auto ends = proxy.events("end", 5);
    CHECK(ends[1].status == 502);
    CHECK(ends[1].failure == ProxyFailure::net_refused);
    CHECK(ends[1].error->starts_with("tool_fallback_connect: no connection to "));

    // A service that closes the connection without a response may have done the work, and may
    // charge for it. So the request isn't sent again.
    TestUpstream gone([](http::Exchange& exchange) -> Task<void> { co_return exchange.cut(); });
    send_to(gone.url());
    main.take();
    for (const auto* path : {"/v1/images/generations", "/v1/responses"}) {
        CAPTURE(path);
        CHECK(proxy.ask("POST", path, "{}", {{"x-codex-turn-metadata", "{}"}}).status == 502);
        CHECK(gone.take().size() == 1);
        CHECK(main.take().empty());
    }
    CHECK(codex_proxy_status().requests_active == 0);
}

TEST_CASE("a refusal that arrives slowly reaches the client whole, and is measured from its head") {
    for (const auto* path : {"/v1/alpha/search", "/v1/responses"}) {
        CAPTURE(path);
        Signal begun;
        TestUpstream other([&](http::Exchange& exchange) -> Task<void> {
            co_await exchange.begin_response(500, {});
            co_await exchange.write("first ");
            co_await begun.wait();
            co_await exchange.write("last");
            co_await exchange.finish();
        });
        TestUpstream main;
        const TestProxy proxy(main.url());
        send_to(other.url());
        const auto ask = [](http::Request request, Signal begun) -> Task<std::string> {
            const auto response = co_await http::Client().open(std::move(request));
            begun.give();
            std::string text;
            while (const auto piece = co_await response->read()) text += *piece;
            co_return text;
        };
        const auto body = fmt::format(R"({{"input":"{}"}})", std::string(100'000, 'x'));
        times::StoppedClock clock;
        auto text = std::async(std::launch::async, [&] {
            return Runtime::shared().run(ask(proxy.request("POST", path, body), begun));
        });
        while (text.wait_for(1ms) != std::future_status::ready) clock.advance(100ms);
        CHECK(text.get() == "first last");
        CHECK(main.take().empty());

        // Before the proxy forwards an error response, it reads the response for up to two seconds,
        // to find out whether to send the request again.
        const auto end = proxy.last("end");
        CHECK(*end.dur_ms - *end.ttfb_ms >= 2000);
        CHECK(end.upload_ms);
    }
}
