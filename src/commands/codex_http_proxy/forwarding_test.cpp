/*
 * Sends one request through a TestProxy to a TestUpstream and checks what arrives on each side.
 * The upstream's handler gives a fixed answer, the test compares it with what the client gets, and
 * then takes the recorded request to see what the proxy forwarded.
 */
#include "commands/codex_http_proxy/forwarding.h"

#include <doctest/doctest.h>

#include "support/test_proxy.h"

using namespace desktop_lib::commands::codex_http_proxy;
using namespace korvel;
using namespace std::string_literals;
using namespace std::chrono_literals;

namespace {

// One line each, without those that differ from run to run.
std::string text_of(const http::Headers& headers) {
    // Keeps order, spelling and repeated names, so the comparisons below check these too.
    std::string text;
    for (const auto& [name, value] : headers) {
        if (name != "Host" && name != "date") text += name + ": " + value + "\n";
    }
    return text;
}

// Waits until something is as it should be.
bool soon(const auto& condition, std::chrono::milliseconds limit = 5s) {
    const auto end = std::chrono::steady_clock::now() + limit;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(5ms);
    }
    return true;
}

}  // namespace

TEST_CASE("a request and its answer pass through with the headers that belong there") {
    TestUpstream upstream([](http::Exchange& exchange) -> Task<void> {
        // 529 isn't a standard status, so it shows that the number passes unchanged. The body
        // needs the `s` suffix: without it, the string would end at the zero byte.
        co_await exchange.answer(529,
                                 {{"Set-Cookie", "a=1"},
                                  {"set-cookie", "b=2"},
                                  {"content-encoding", "br"},
                                  {"x-korvel-gate", "x"},
                                  {"keep-alive", "timeout=5"}},
                                 "\xff\x00 raw"s);
    });
    // The slash at the end must not lead to a doubled one in the forwarded target.
    const TestProxy proxy(upstream.url() + "/");
    // The client's x-korvel-client must give way to the proxy's own value, while x-korvel-own
    // stays: the prefix alone doesn't decide.
    const http::Headers sent{{"X-One", "1"},
                             {"x-one", "2"},
                             {"x-api-key", "no"},
                             {"accept-encoding", "zstd"},
                             {"te", "trailers"},
                             {"x-korvel-client", "no"},
                             {"x-korvel-own", "y"},
                             {"content-encoding", "zstd"},
                             {"x-long", std::string(10'000, 'l')}};
    const auto answer = proxy.ask("POST", "/v1/responses?a=%20b&c", "no json", sent);

    CHECK(answer.status == 529);
    CHECK(answer.body == "\xff\x00 raw"s);
    // keep-alive is gone, because it concerns only one connection.
    CHECK(text_of(answer.headers) ==
          "Set-Cookie: a=1\nset-cookie: b=2\ncontent-encoding: br\nx-korvel-gate: x\n"
          "transfer-encoding: chunked\n");

    const auto received = upstream.take();
    // Exactly one request also means that the 529 caused no retry. REQUIRE ends the test here,
    // before received[0] is read from an empty list.
    REQUIRE(received.size() == 1);
    CHECK(received[0].target == "/v1/responses?a=%20b&c");
    CHECK(received[0].body == "no json");
    // The client's own headers come first, in their order, then those that the proxy adds. The
    // length 7 is that of "no json".
    CHECK(text_of(received[0].headers) ==
          "X-One: 1\nx-one: 2\nx-korvel-own: y\ncontent-encoding: zstd\nx-long: " +
              std::string(10'000, 'l') +
              "\nauthorization: Bearer key\nx-korvel-client: desktop\n"
              "x-korvel-client-version: 0.41.50\nx-korvel-client-channel: web\n"
              "x-korvel-client-platform: macos\nContent-Length: 7\n");
    CHECK(proxy.last("end").status == 529);
}
