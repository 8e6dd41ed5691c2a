#include "commands/proxy/codex_http_proxy/forwarding.h"

#include <doctest/doctest.h>

#include "base/crypto.h"
#include "support/raw_client.h"
#include "support/test_proxy.h"

using namespace desktop_lib::commands::codex_http_proxy;
using namespace korvel;
using namespace std::literals;
using namespace std::chrono_literals;

namespace {

// Returns one line for each header, without headers that differ from run to run.
std::string text_of(const http::Headers& headers) {
    std::string text;
    for (const auto& [name, value] : headers) {
        if (name != "Host" && name != "date") text += name + ": " + value + "\n";
    }
    return text;
}

}  // namespace

TEST_CASE("a request and its response pass through with the headers that belong there") {
    TestUpstream upstream([](http::Exchange& exchange) -> Task<void> {
        co_await exchange.respond(529,
                                  {{"Set-Cookie", "a=1"},
                                   {"set-cookie", "b=2"},
                                   {"content-encoding", "br"},
                                   {"x-korvel-gate", "x"},
                                   {"keep-alive", "timeout=5"}},
                                  "\xff\x00 raw"s);
    });
    const TestProxy proxy(upstream.url() + "/");
    const http::Headers sent{{"X-One", "1"},
                             {"x-one", "2"},
                             {"x-api-key", "no"},
                             {"accept-encoding", "zstd"},
                             {"te", "trailers"},
                             {"x-korvel-client", "no"},
                             {"x-korvel-own", "y"},
                             {"content-encoding", "zstd"},
                             {"x-long", std::string(10'000, 'l')}};
    const auto response = proxy.ask("POST", "/v1/responses?a=%20b&c", "no json", sent);

    CHECK(response.status == 529);
    CHECK(response.body == "\xff\x00 raw"s);
    CHECK(text_of(response.headers) ==
          "Set-Cookie: a=1\nset-cookie: b=2\ncontent-encoding: br\nx-korvel-gate: x\n"
          "transfer-encoding: chunked\n");

    const auto received = upstream.take();
    REQUIRE(received.size() == 1);
    CHECK(received[0].target == "/v1/responses?a=%20b&c");
    CHECK(received[0].body == "no json");
    CHECK(text_of(received[0].headers) ==
          "X-One: 1\nx-one: 2\nx-korvel-own: y\ncontent-encoding: zstd\nx-long: " +
              std::string(10'000, 'l') +
              "\nauthorization: Bearer key\nx-korvel-client: desktop\n"
              "x-korvel-client-version: 0.41.50\nx-korvel-client-channel: web\n"
              "x-korvel-client-platform: macos\nContent-Length: 7\n");
    CHECK(proxy.last("end").status == 529);
}

TEST_CASE("a long request tells its length, without which some services take none") {
    TestUpstream upstream;
    const TestProxy proxy(upstream.url());
    const std::string body(300'000, 'x');
    proxy.ask("POST", "/v1/responses", body);
    const auto received = upstream.take().at(0);
    CHECK(received.headers.get("content-length") == "300000");
    CHECK(received.body == body);
    CHECK(proxy.last("end").upload_ms);
}

TEST_CASE("requests that are refused get exactly their response") {
    TestUpstream upstream;
    const TestProxy proxy(upstream.url());
    const auto token = *proxy.status.local_token;
    struct Case {
        std::string method, target, authorization;
        int status;
        std::string expected;
    };
    const auto bad_token =
        R"({"error":{"message":"本地代理令牌校验失败，请在桌面端重新启用代理模式",)"
        R"("type":"invalid_local_token"}})";
    const auto no_websocket = R"({"error":{"message":"当前连接使用 HTTP，请重新建立请求。",)"
                              R"("type":"http_transport_required"}})";
    const auto other_client = R"({"error":{"message":"当前桌面端仅支持 ChatGPT 与 Codex CLI。",)"
                              R"("type":"unsupported_client"}})";
    const Case cases[] = {
        {"POST", "/v1/responses", "", 401, bad_token},
        {"POST", "/v1/responses", "bearer " + token, 401, bad_token},
        {"POST", "/v1/responses", "Bearer " + token + "0", 401, bad_token},
        {"POST", "/v1/responses", "Bearer " + token.substr(0, 72), 401, bad_token},
        {"GET", "/v1/models", "Bearer   " + token + "\t ", 200, R"({"ok":true})"},
        {"GET", "/v1/responses/?a", "Bearer " + token, 426, no_websocket},
        {"GET", "/v1/responses/compact", "Bearer " + token, 200, R"({"ok":true})"},
        {"POST", "/v1/chat/completions", "Bearer " + token, 404, other_client},
        {"POST", "/v1/messages/", "Bearer " + token, 404, other_client},
        {"GET", "/v1/", "Bearer " + token, 404, ""},
        {"GET", "/v1", "Bearer " + token, 404, ""},
        {"GET", "/other", "Bearer " + token, 404, ""},
        {"POST", "/healthz", "", 405, ""},
    };
    for (const auto& [method, target, authorization, status, expected] : cases) {
        CAPTURE(target);
        CAPTURE(authorization);
        auto request = proxy.request(method, target);
        request.headers = {{"authorization", authorization}};
        const auto response = http::Client().fetch_now(request);
        CHECK(response.status == status);
        CHECK(response.body == expected);
        CHECK_FALSE(response.headers.find("x-korvel-proxy-failure"));
    }

    const auto response = proxy.ask("POST", "/v1/images/edits", "--b",
                                    {{"content-type", "multipart/form-data; boundary=b"}});
    CHECK(response.status == 400);
    CHECK(response.body ==
          R"({"error":{"message":"图片请求未完整传输。","type":"invalid_multipart"}})");
    CHECK(upstream.take().size() == 2);
}

TEST_CASE("only the default upstream has a limit for the size of a request") {
    TestUpstream upstream;
    const TestProxy proxy(upstream.url());
    const std::string most(64 << 20, 'x');
    CHECK(proxy.ask("POST", "/v1/responses", most).status == 200);
    CHECK(upstream.take().at(0).body == most);

    const auto refused = proxy.ask("POST", "/v1/responses", most + "x");
    CHECK(refused.status == 413);
    CHECK(refused.headers.get("x-korvel-proxy-failure") == "too_large");
    CHECK(proxy.last("end", 2).error ==
          "payload_too_large: 67108865 bytes after asset rewrite (raw 67108865)");

    set_codex_proxy_upstream_override(
        ProxyUpstreamConfig{.base_url = upstream.url(), .api_key = "key"});
    CHECK(proxy.ask("POST", "/v1/responses", most + "x").status == 200);
    CHECK(upstream.take().at(0).body.size() == most.size() + 1);
}

TEST_CASE("a body that is too large or breaks off never leaves") {
    TestUpstream upstream;
    const TestProxy proxy(upstream.url());
    const auto head = [&](std::uint64_t length) {
        return fmt::format(
            "POST /v1/responses HTTP/1.1\r\nauthorization: Bearer {}\r\ncontent-length: {}\r\n\r\n",
            *proxy.status.local_token, length);
    };
    RawClient large(*proxy.status.port);
    CHECK(large.send(head((256 << 20) + 1)).read_until("\r\n\r\n").contains(" 413 "));
    CHECK(proxy.last("end").failure == ProxyFailure::read_limit);

    RawClient broken(*proxy.status.port);
    broken.send(head(10) + "{").end_sending();
    CHECK(broken.read_until("\r\n\r\n").contains("x-korvel-proxy-failure: client_aborted"));
    const auto end = proxy.last("end", 2);
    CHECK(end.status == 400);
    CHECK(end.error == "request_body_read_failed: the client broke off");
    CHECK(upstream.take().empty());
    CHECK(proxy.sink().recent().size() == 2);
}

TEST_CASE("requests are compressed for a gateway that takes it, where it saves something") {
    TestUpstream upstream;
    upstream.gateway_caps.with([](auto& caps) { caps = R"({"encodings":["gzip","zstd"]})"; });
    const TestProxy proxy(upstream.url());
    const auto is_compressed = [&](const std::string& body) {
        proxy.ask("POST", "/v1/responses", body);
        const auto received = upstream.take().at(0);
        const bool compressed = received.headers.get("x-korvel-encoding") == "zstd";
        CHECK(received.body == (compressed ? crypto::compress_zstd(body) : body));
        return compressed;
    };
    CHECK_FALSE(is_compressed(std::string(1023, 'x')));
    CHECK(is_compressed(std::string(1024, 'x')));
    CHECK(is_compressed(std::string(3 << 20, 'x')));
    CHECK_FALSE(is_compressed(crypto::random_bytes(2000)));

    proxy.ask("POST", "/v1/responses", std::string(2000, 'x'));
    set_codex_proxy_upstream_override(
        ProxyUpstreamConfig{.base_url = upstream.url(), .api_key = "key"});
    upstream.take();
    CHECK_FALSE(is_compressed(std::string(2000, 'x')));
}

TEST_CASE("each piece of a response passes at once, byte for byte") {
    Wakeup seen;
    TestUpstream upstream([&](http::Exchange& exchange) -> Task<void> {
        co_await exchange.begin_response(200, {{"content-type", "text/event-stream"}});
        for (const auto* piece : {"data: 1\n", "\ndata", ": \xff\n\n"}) {
            co_await exchange.write(piece);
            co_await seen.wait();
        }
        co_await exchange.finish();
    });
    const TestProxy proxy(upstream.url());
    std::vector<std::string> pieces;
    Runtime::shared().run([](const TestProxy& proxy, Wakeup& seen, auto& pieces) -> Task<void> {
        const auto response =
            co_await http::Client().open(proxy.request("POST", "/v1/responses", "{}"));
        while (const auto piece = co_await response->read()) {
            pieces.emplace_back(*piece);
            seen.notify();
        }
    }(proxy, seen, pieces));
    CHECK(pieces == std::vector<std::string>{"data: 1\n", "\ndata", ": \xff\n\n"});
}

TEST_CASE("a broken upstream never looks like a finished response") {
    const TestUpstream cut([](http::Exchange& exchange) -> Task<void> {
        co_await exchange.begin_response(200, {});
        co_await exchange.write("half");
        exchange.cut();
    });
    const TestProxy proxy(cut.url());
    CHECK_THROWS_AS(proxy.ask("POST", "/v1/responses", "{}"), http::RequestError);
    auto end = proxy.last("end");
    CHECK(end.status == 200);
    CHECK(end.bytes_out == 4);
    CHECK(end.failure == ProxyFailure::stream_interrupted);
    CHECK(end.error->starts_with("upstream_stream_interrupted: the answer from http://127.0.0.1"));

    // No server uses this port.
    update_codex_proxy_upstream({.base_url = "http://127.0.0.1:1/v1", .api_key = "key"});
    const auto response = proxy.ask("POST", "/v1/responses", "{}");
    CHECK(response.status == 502);
    CHECK(response.headers.get("x-korvel-proxy-failure") == "net_refused");
    CHECK(response.body == R"({"error":{"message":"本地代理无法连接服务器，请检查网络后重试",)"
                           R"("type":"upstream_unreachable"}})");
    end = proxy.last("end", 2);
    CHECK(end.status == 502);
    CHECK(end.bytes_sent == std::nullopt);
    CHECK(end.error->starts_with("upstream_unreachable: no connection to http://127.0.0.1:1 ← "));
    CHECK(last_failure_cause() == end.error);
    CHECK(codex_proxy_status().requests_active == 0);
}

TEST_CASE("Codex's turns wait for an upstream that can't be reached, others are told") {
    std::optional<http::Server> upstream(std::in_place, http::ServerOptions(),
                                         TestUpstream::respond_ok);
    const auto port = upstream->port();
    const TestProxy proxy(fmt::format("http://127.0.0.1:{}/v1", port));
    upstream.reset();
    CHECK(proxy.ask("POST", "/v1/responses", "{}").status == 502);

    const auto turn =
        proxy.request("POST", "/v1/responses", "{}", {{"x-codex-turn-metadata", "{}"}});
    const auto ask = [](const http::Request& request) {
        return std::async(std::launch::async,
                          [&] { return http::Client().fetch_now(request).status; });
    };
    // In this turn, the user has chosen "k--m" from Codex's menu: the model "m" of the relay
    // service "k".
    auto other_turn = turn;
    other_turn.body = http::body_of(R"({"model":"k--m"})");
    set_codex_catalog_routes({{"k", running_proxy()->upstream.copy()}});
    auto client = ask(turn), other_client = ask(other_turn);
    CHECK(client.wait_for(100ms) == std::future_status::timeout);
    CHECK(other_client.wait_for(100ms) == std::future_status::timeout);
    upstream.emplace(http::ServerOptions{.port = port}, TestUpstream::respond_ok);
    CHECK(client.get() == 200);
    CHECK(other_client.get() == 200);
    auto end = proxy.last("end", 3);
    CHECK(end.status == 200);
    CHECK(end.failure == std::nullopt);
    CHECK(end.error == std::nullopt);

    // During another outage, the user cancels a turn. In the next turn, the user chooses another
    // service.
    upstream.reset();
    const auto is_running = [] { return codex_proxy_status().requests_active == 1; };
    for (std::size_t ends = 4; end.failure != ProxyFailure::net_refused; ++ends) {
        {
            const auto leaving = Runtime::shared().start([](http::Request request) -> Task<void> {
                co_await http::Client().fetch(std::move(request));
            }(turn));
            REQUIRE(eventually(is_running));
            std::this_thread::sleep_for(20ms);  // Time for a first attempt.
        }
        end = proxy.last("end", ends);
        CHECK(end.status == std::nullopt);
    }
    client = ask(turn);
    REQUIRE(eventually(is_running));
    CHECK(client.wait_for(100ms) == std::future_status::timeout);
    set_codex_proxy_upstream_override(
        ProxyUpstreamConfig{.base_url = "http://127.0.0.1:1/v1", .api_key = "key"});
    CHECK(client.get() == 502);
    CHECK(codex_proxy_status().requests_active == 0);
}

TEST_CASE("a client that leaves ends its request upstream") {
    // The client disconnects before the response, or in the middle of it.
    for (const bool answers : {false, true}) {
        CAPTURE(answers);
        Signal asked, answered, left;
        TestUpstream upstream([&](http::Exchange& exchange) -> Task<void> {
            struct Leaving {
                ~Leaving() { left.give(); }
                Signal& left;
            } const leaving(left);
            asked.give();
            if (answers) {
                co_await exchange.begin_response(200, {});
                co_await exchange.write("data");
            }
            co_await sleep_for(1h);
        });
        const TestProxy proxy(upstream.url());
        auto client =
            Runtime::shared().start([](http::Request request, Signal& answered) -> Task<void> {
                const auto response = co_await http::Client().open(std::move(request));
                co_await response->read();
                answered.give();
                co_await response->read();
            }(proxy.request("POST", "/v1/responses", "{}"), answered));
        REQUIRE(eventually([&] { return (answers ? answered : asked).given(); }));
        client.stop();
        CHECK(eventually([&] { return left.given(); }));

        const auto end = proxy.last("end");
        CHECK(end.status == (answers ? std::optional(200) : std::nullopt));
        CHECK(end.failure ==
              (answers ? std::nullopt : std::optional(ProxyFailure::client_aborted)));
        CHECK(codex_proxy_status().requests_active == 0);
        CHECK(proxy.sink().recent().size() == 2);
    }
}

TEST_CASE("a client that reads slowly holds the upstream back") {
    std::atomic<std::size_t> sent = 0;
    TestUpstream upstream([&](http::Exchange& exchange) -> Task<void> {
        co_await exchange.begin_response(200, {});
        const std::string piece(64 << 10, 'x');
        for (int i = 0; i < 1600; ++i) {
            co_await exchange.write(piece);
            sent += piece.size();
        }
        co_await exchange.finish();
    });
    const TestProxy proxy(upstream.url());
    std::size_t received = 0;
    Runtime::shared().run([](const TestProxy& proxy, auto& sent, auto& received) -> Task<void> {
        const auto response =
            co_await http::Client().open(proxy.request("POST", "/v1/responses", "{}"));
        std::size_t before = 0;
        do {
            before = sent;
            co_await sleep_for(200ms);
        } while (sent != before);
        CHECK(sent < 50 << 20);
        while (const auto piece = co_await response->read()) received += piece->size();
    }(proxy, sent, received));
    CHECK(received == 1600 * (64 << 10));
}

TEST_CASE("a service that can't read a conversation gets it once more, in a readable form") {
    // Some relay services pass on this error with another status and without its error code, as in
    // this response.
    auto refusal = R"({"error":"The encrypted content gAAA… could not be verified."})"s;
    TestUpstream upstream([&](http::Exchange& exchange) -> Task<void> {
        co_await exchange.respond(502, {}, refusal);
    });
    const TestProxy proxy(upstream.url());
    const auto ask = [&](const std::string& items) {
        const auto response =
            proxy.ask("POST", "/v1/responses", R"({"input":[{"role":"user"})" + items + "]}");
        CHECK(response.status == 502);
        CHECK(response.body == refusal);
        std::vector<std::string> received;
        for (const auto& request : upstream.take()) received.push_back(request.body);
        return received;
    };
    using Bodies = std::vector<std::string>;
    const auto thought = R"(,{"type":"reasoning","id":"rs_1"})"s;
    const auto readable = R"({"input":[{"role":"user"}]})"s;
    CHECK(ask("") == Bodies{readable});
    CHECK(ask(thought) == Bodies{R"({"input":[{"role":"user"})" + thought + "]}", readable});
    CHECK(ask(thought) == Bodies{readable});
    CHECK(proxy.events("end", 3).size() == 3);

    // The "compaction" item may come from this service, which could then decrypt it. So the proxy
    // first removes only the "reasoning" item, and replaces the other only if that doesn't help.
    const auto summary = R"(,{"encrypted_content":"a","type":"compaction"})"s;
    const auto other_thought = R"(,{"type":"reasoning","id":"rs_2"})"s;
    const auto bodies = ask(summary + other_thought);
    REQUIRE(bodies.size() == 3);
    CHECK(bodies[1] == R"({"input":[{"role":"user"})" + summary + "]}");
    CHECK(bodies[2].contains("compacted by another service"));
    refusal = "The compaction service is busy.";
    CHECK(ask(R"(,{"type":"compaction","encrypted_content":"b"})").size() == 1);
}

TEST_CASE("compact forms of DeepSeek's stay away from other services") {
    TestUpstream upstream;
    const TestProxy proxy(upstream.url());
    const std::string body =
        R"({"input":[{"type":"compaction","encrypted_content":"korvel:deepseek-compaction:v1:"}]})";
    const auto refused = proxy.ask("POST", "/v1/responses", body);
    CHECK(refused.status == 422);
    CHECK(refused.headers.get("x-korvel-proxy-failure") == "compaction_failed");
    CHECK(
        refused.body ==
        R"({"error":{"message":"此会话包含 DeepSeek 压缩记录。请切回 DeepSeek 模型后继续，或开始新会话。",)"
        R"("type":"deepseek_compaction_route_unsupported"}})");
    CHECK(proxy.last("end").error == "deepseek_compaction_route_unsupported");
    CHECK(upstream.take().empty());

    // The proxy can't look for "compaction" items in a compressed body, so it forwards the body.
    proxy.ask("POST", "/v1/responses", body, {{"content-encoding", "zstd"}});
    CHECK(upstream.take().size() == 1);
}
