#include "commands/proxy/codex_http_proxy/gateway.h"

#include <doctest/doctest.h>

#include "support/test_proxy.h"

using namespace desktop_lib::commands::codex_http_proxy;
using namespace korvel;
using namespace std::chrono_literals;

TEST_CASE("the gateway is asked again what it can do when its last response is too old") {
    TestUpstream upstream;
    const TestProxy proxy(upstream.url());
    times::StoppedClock clock;
    const auto after = [&](std::chrono::seconds pause, std::string caps) {
        upstream.gateway_caps.with([&](auto& present) { present = std::move(caps); });
        clock.advance(pause);
        Runtime::shared().run(probe_gateway(*running_proxy()));
        const auto known = *running_proxy()->gateway_caps.copy();
        return fmt::format("{}{}{} {}", known.zstd ? "z" : "-", known.image_presign ? "i" : "-",
                           known.file_presign ? "f" : "-",
                           codex_proxy_status().max_concurrency.value_or(0));
    };
    CHECK(after(601s, R"({"encodings":["gzip","zstd"],"imagePresign":true,"maxConcurrency":8})") ==
          "zi- 8");
    CHECK(after(600s, "{}") == "zi- 8");
    CHECK(after(1s, R"({"encodings":"zstd","filePresign":true,"imagePresign":1})") == "--f 0");
    CHECK(after(601s, R"({"encodings":["ZSTD"],"maxConcurrency":5000000000})") == "--- 4294967295");
    CHECK(after(601s, "") == "--- 4294967295");
    CHECK(after(60s, R"({"encodings":["zstd"]})") == "--- 4294967295");
    CHECK(after(1s, R"({"encodings":["zstd"]})") == "z-- 0");

    TestUpstream other;
    update_codex_proxy_upstream({.base_url = other.url(), .api_key = "key"});
    CHECK(after(0s, "{}") == "--- 0");
}
