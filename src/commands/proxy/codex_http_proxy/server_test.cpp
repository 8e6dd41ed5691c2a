#include "commands/proxy/codex_http_proxy/server.h"

#include <doctest/doctest.h>

#include "support/failure_of.h"
#include "support/test_proxy.h"

using namespace desktop_lib::commands::codex_http_proxy;
using namespace korvel;
using namespace std::chrono_literals;

namespace {

ProxyUpstreamConfig upstream_at(std::string base_url, std::string key = "key") {
    return {.base_url = std::move(base_url), .api_key = std::move(key)};
}

}  // namespace

TEST_CASE("the proxy starts once, keeps its token and gets the same port again") {
    const TestHome home;
    home.write(".codex/auth.json", R"({"OPENAI_API_KEY":"qozlocal-kept"})");
    const auto first = start_codex_proxy(nullptr, {.preferred_port = 0});
    CHECK(first.local_token == "qozlocal-kept");
    CHECK_FALSE(first.upstream_configured);

    const auto again = start_codex_proxy(nullptr, {.upstream = upstream_at("https://a.test/v1")});
    CHECK(again.port == first.port);
    CHECK(again.generation == first.generation);
    CHECK(again.upstream_configured);
    CHECK(failure_of([] {
              start_codex_proxy(nullptr, {.upstream = upstream_at("http://a.test")});
          }) == "上游地址不合法，已拒绝更新");

    const auto url = fmt::format("http://127.0.0.1:{}", *first.port);
    const auto health = http::Client().fetch_now({.url = url + "/healthz"});
    CHECK(health.body == fmt::format(R"({{"generation":"{}","ok":true,"upstreamConfigured":true}})",
                                     *first.generation));
    const auto refused =
        http::Client().fetch_now({.method = "POST",
                                  .url = url + "/v1/responses",
                                  .headers = {{"authorization", "Bearer qozlocal-kept"}}});
    CHECK(refused.status == 502);

    stop_codex_proxy();
    stop_codex_proxy();
    CHECK_FALSE(codex_proxy_status().running);
    CHECK(codex_proxy_recent_events().empty());
    CHECK(failure_of([] { start_codex_proxy(nullptr, {.upstream = upstream_at("ftp://a")}); }) ==
          "上游地址不合法，已拒绝启动");

    home.write(".codex/auth.json", R"({"OPENAI_API_KEY":"sk-other"})");
    const auto next = start_codex_proxy(nullptr, {.preferred_port = first.port});
    CHECK(next.port == first.port);
    CHECK(next.local_token->size() == 73);
    CHECK(next.generation != first.generation);
    http::Request request{.method = "POST",
                          .url = url + "/v1/responses",
                          .headers = {{"authorization", "Bearer " + *next.local_token}}};
    CHECK(http::Client().fetch_now(request).body ==
          R"({"error":{"message":"Korvel：请在 Korvel 应用中登录后再继续使用。",)"
          R"("type":"proxy_not_ready"}})");

    // Codex's turns wait until the proxy knows Korvel's service.
    request.headers.add("x-codex-turn-metadata", "{}");
    auto turn =
        std::async(std::launch::async, [&] { return http::Client().fetch_now(request).status; });
    CHECK(turn.wait_for(100ms) == std::future_status::timeout);
    const TestUpstream upstream;
    update_codex_proxy_upstream({.base_url = upstream.url(), .api_key = "key"});
    CHECK(turn.get() == 200);
    stop_codex_proxy();
}

TEST_CASE("the proxy starts with the relay services that the user has chosen") {
    const TestHome home;
    const auto chosen = upstream_at("https://own.test");
    start_codex_proxy(nullptr, {.upstream = upstream_at("https://korvel.test"),
                                .upstream_override = chosen,
                                .catalog_routes = {{"k", chosen}},
                                .preferred_port = 0});
    CHECK(running_proxy()->upstream_override.copy() == chosen);
    CHECK(running_proxy()->catalog_routes.copy().at(0).upstream == chosen);
    stop_codex_proxy();
}

TEST_CASE("a port that is taken is given up after three tries") {
    const TestHome home;
    const http::Server taken({.thread_name = "taken"},
                             [](auto& exchange) { return exchange.respond(200); });
    const auto start = std::chrono::steady_clock::now();
    const auto status = start_codex_proxy(nullptr, {.preferred_port = taken.port()});
    CHECK(std::chrono::steady_clock::now() - start >= 600ms);
    CHECK(status.port != taken.port());
    stop_codex_proxy();
}

TEST_CASE("running requests may end while the proxy stops, for two seconds") {
    Signal asked, go_on;
    TestUpstream upstream([&](http::Exchange& exchange) -> Task<void> {
        co_await exchange.begin_response(200, {});
        co_await exchange.write("first ");
        asked.give();
        co_await go_on.wait();
        co_await exchange.write("last");
        co_await exchange.finish();
    });
    for (const bool ends_in_time : {true, false}) {
        CAPTURE(ends_in_time);
        asked = Signal();
        go_on = Signal();
        const TestProxy proxy(upstream.url());
        auto response = std::async(std::launch::async, [&] {
            try {
                return proxy.ask("POST", "/v1/responses", "{}").body;
            } catch (const http::RequestError&) {
                return std::string("cut");
            }
        });
        Runtime::shared().run([](Signal asked) -> Task<void> { co_await asked.wait(); }(asked));

        times::StoppedClock clock;
        auto stopped = std::async(std::launch::async, stop_codex_proxy);
        CHECK(stopped.wait_for(50ms) == std::future_status::timeout);
        if (ends_in_time) {
            go_on.give();
            stopped.wait();
        }
        while (stopped.wait_for(1ms) != std::future_status::ready) clock.advance(100ms);
        CHECK(response.get() == (ends_in_time ? "first last" : "cut"));
        go_on.give();
    }
}

TEST_CASE("upstreams that cannot be used are refused and change nothing") {
    const auto good = upstream_at("https://a.test");
    const auto with_model =
        ProxyUpstreamConfig{.base_url = "https://a.test", .api_key = "key", .model_override = "m"};
    const auto routes = [](std::vector<CatalogRoute> routes) {
        return [routes] { set_codex_catalog_routes(routes); };
    };
    const auto override_with = [](ProxyUpstreamConfig config) {
        return [config] { set_codex_proxy_upstream_override(config); };
    };
    CHECK(failure_of(routes({})) == "本地代理未在运行");
    CHECK(failure_of([] { set_codex_proxy_upstream_override(std::nullopt); }) ==
          "本地代理未在运行");
    CHECK(failure_of([&] { update_codex_proxy_upstream(good); }) == "本地代理未在运行");

    const TestProxy proxy("https://a.test");
    set_codex_catalog_routes({{"a", with_model}, {"A"}});
    const std::pair<std::function<void()>, std::string> cases[] = {
        {[] { update_codex_proxy_upstream(upstream_at("http://a.test")); },
         "上游地址不合法，已拒绝更新"},
        {override_with(upstream_at("http://a.test")), "自定义 API 地址不合法，已拒绝更新"},
        {override_with(upstream_at("https://a.test", "\u3000")),
         "自定义中转配置不完整，已拒绝更新"},
        {override_with(with_model), "自定义中转配置不完整，已拒绝更新"},
        {routes({{" "}}), "线路标识为空，已拒绝更新"},
        {routes({{"a--b"}}), "线路标识不合法，已拒绝更新"},
        {routes({{"a:b"}}), "线路标识不合法，已拒绝更新"},
        {routes({{"a", upstream_at("a.test")}}), "自定义 API 地址不合法，已拒绝更新"},
        {routes({{"a", upstream_at("https://a.test", "")}}), "自定义中转配置不完整，已拒绝更新"},
        {routes({{"b"}, {"a"}, {"b"}}), "线路标识重复，已拒绝更新"},
    };
    for (const auto& [call, expected] : cases) CHECK(failure_of(call) == expected);
    CHECK(running_proxy()->catalog_routes.copy().size() == 2);
    CHECK_FALSE(running_proxy()->upstream_override.copy());
}
