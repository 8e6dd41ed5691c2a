#include "commands/proxy/codex_http_proxy/relay_probe.h"

#include <doctest/doctest.h>

#include "support/test_proxy.h"

using namespace desktop_lib::commands::codex_http_proxy;
using namespace korvel;

namespace {

std::string probe(std::string model) {
    return json::to_text(Runtime::shared().run(probe_relay_via_proxy(std::move(model))));
}

}  // namespace

TEST_CASE("a probe takes Codex's way and tells what came back") {
    CHECK(probe("m") == R"({"proxyRunning":false,"localUnreachable":false,"status":null,)"
                        R"("failure":null,"gate":null,"errorType":null,"detail":null,)"
                        R"("requestId":null,"rawError":null})");

    std::string body = R"({"error":{"type":"slow_down"}})";
    int status = 429;
    TestUpstream upstream([&](http::Exchange& exchange) {
        return exchange.respond(status, {{"x-request-id", "r1"}, {"x-korvel-gate", "\xe9"}}, body);
    });
    const TestProxy proxy(upstream.url());
    CHECK(probe(" m\u3000") ==
          R"({"proxyRunning":true,"localUnreachable":false,"status":429,"failure":null,)"
          R"("gate":null,"errorType":"slow_down","detail":"{\"error\":{\"type\":\"slow_down\"}}",)"
          R"("requestId":"r1","rawError":null})");
    CHECK(upstream.take().at(0).body ==
          R"({"input":"ping","max_output_tokens":16,"model":"m","stream":false})");

    body.clear();
    for (int i = 0; i < 601; ++i) body += "名";
    CHECK(json::parse(probe("\n"))["detail"].string()->size() == 1'800);
    CHECK(json::parse(upstream.take().at(0).body)["model"] == json::Value("gpt-5.6-sol"));

    status = 200;
    CHECK(json::parse(probe("m"))["detail"].is_null());

    update_codex_proxy_upstream({.base_url = "http://127.0.0.1:1/v1", .api_key = "key"});
    const auto failed = json::parse(probe("m"));
    CHECK(failed["failure"] == json::Value("net_refused"));
    CHECK(failed["errorType"] == json::Value("upstream_unreachable"));
    CHECK(failed["rawError"].string()->starts_with("upstream_unreachable: no connection to "));
}
