#include "commands/network/network_proxy/pac_bridge.h"

#include <doctest/doctest.h>

#include <future>

#include "base/crypto.h"
#include "base/url.h"
#include "support/raw_client.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace desktop_lib::commands::network_proxy;

TEST_CASE("a proxy script finds the functions it expects") {
    struct Case {
        std::string answer, expected;
    };
    const Case cases[] = {
        {R"("PROXY a:80; socks b:1;HTTPS c:2 ; DIRECT")", "http://a:80|socks5h://b:1|https://c:2|"},
        {"null /* f\xfcr */", ""},
        {"url + ' ' + host", "failed"},
        {"undefined", "failed"},
        {"missing()", "failed"},
        {R"(isPlainHostName("www") && !isPlainHostName(host) && "DIRECT")", ""},
        {R"(dnsDomainIs(host, ".host.test") && dnsDomainLevels(host) == 2 && "DIRECT")", ""},
        {R"(localHostOrDomainIs("www", "www.a.b") && !localHostOrDomainIs("x", "www.a.b") && null)",
         ""},
        {R"(isInNet("10.9.8.7", "10.0.0.0", "255.0.0.0") && !isInNet("11.9.8.7", "10.0.0.0",
            "255.0.0.0") && isInNet("localhost", "127.0.0.0", "255.0.0.0") && null)",
         ""},
        {R"(isResolvable(myIpAddress()) && null)", ""},
        {R"(shExpMatch("a.b/c", "*.b/?") && !shExpMatch("axb", "a.b") && null)", ""},
        {R"(weekdayRange("SUN", "SAT") && weekdayRange("WED", "TUE", "GMT") && null)", ""},
        {R"(weekdayRange("MON") + weekdayRange("TUE", "SUN") == 1 && null)", ""},
        {R"(dateRange("JAN", "DEC") && dateRange(1, 31) && !dateRange(1999) &&
            dateRange(1, "JAN", 2020, 31, "DEC", 2999, "GMT") && !dateRange("JAN", 2001, "MAY", 2002)
            && null)",
         ""},
        {R"(timeRange(0, 23) && timeRange(0, 0, 23, 59) && timeRange(12, 11) &&
            timeRange(0, 11) + timeRange(12, 23) == 1 && null)",
         ""},
    };
    for (const auto& [answer, expected] : cases) {
        CAPTURE(answer);
        std::string found;
        try {
            PacScript script("function FindProxyForURL(url, host) { return " + answer + "; }");
            for (const auto& proxy : script.proxies_for("http://www.host.test/", "www.host.test")) {
                found += (found.empty() ? "" : "|") + proxy.url;
            }
        } catch (const Failure& failure) {
            found = "failed";
        }
        CHECK(found == expected);
    }
}

TEST_CASE("a proxy script is ended when it takes too long, and others run meanwhile") {
    PacScript endless("function FindProxyForURL(url) { while (url == 'x'); return 'DIRECT'; }");
    auto slow = std::async(std::launch::async, [&] { endless.proxies_for("x", "x"); });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    CHECK(endless.proxies_for("y", "y").size() == 1);
    CHECK(slow.wait_for(std::chrono::seconds(0)) == std::future_status::timeout);
    CHECK_THROWS_AS(slow.get(), Failure);
    CHECK(endless.proxies_for("y", "y").size() == 1);
}

TEST_CASE("the bridge takes the proxies that the script names, one after the other") {
    std::string asked;
    http::Server proxy({}, [&](http::Exchange& exchange) -> Task<void> {
        asked = exchange.method() + " " + exchange.target();
        const auto body = co_await exchange.read_body(1000);
        co_await exchange.respond(418, {{"x-a", "1"}}, "got " + *body.data);
    });
    TestHome home;
    home.write("my proxy.pac", fmt::format(R"(
        function FindProxyForURL(url, host) {{
            if (url.startsWith("https://127.0.0.1:")) return "PROXY a:x; PROXY 127.0.0.1:1; DIRECT";
            if (host === "nowhere.test") return "PROXY 127.0.0.1:1";
            return "PROXY 127.0.0.1:1; PROXY 127.0.0.1:{}";
        }})",
                                           proxy.port()));
    std::string script = "file://" + (home / "my%20proxy.pac").native();
    PacBridge bridge([&] { return script; });
    const http::Client client(
        {.proxy_for = [&](const auto&) { return http::ProxyChoice{bridge.address()}; }});

    const auto response = client.fetch_now(
        {.method = "POST", .url = "http://host.test/a?b", .body = http::body_of("this")});
    CHECK(asked == "POST http://host.test/a?b");
    CHECK(response.status == 418);
    CHECK(response.headers.get("x-a") == "1");
    CHECK(response.body == "got this");
    CHECK(client.fetch_now({.url = "http://nowhere.test/"}).status == 502);

    const auto place = *Url::parse(bridge.address());
    const auto connect = fmt::format("CONNECT 127.0.0.1:{} HTTP/1.1\r\n", proxy.port());
    RawClient stranger(*place.port);
    stranger.send(connect + "\r\n");
    CHECK(stranger.read_until("\r\n\r\n").starts_with("HTTP/1.1 407"));
    RawClient tunnel(*place.port);
    tunnel.send(connect + fmt::format("proxy-authorization: Basic {}\r\n\r\n",
                                      crypto::to_base64(place.username + ":" + place.password)));
    CHECK(tunnel.read_until("\r\n\r\n").starts_with("HTTP/1.1 200"));
    tunnel.send("GET /inside HTTP/1.1\r\nconnection: close\r\n\r\n");
    CHECK(tunnel.read_all().ends_with("got "));
    CHECK(asked == "GET /inside");

    script.clear();
    asked.clear();
    CHECK(client.fetch_now({.url = "http://host.test/"}).status == 502);
    CHECK(asked.empty());
}

TEST_CASE("a script is looked for where its address leads, a page in its place once a minute") {
    http::Server proxy({}, [](http::Exchange& exchange) { return exchange.respond(418); });
    const auto script =
        fmt::format("function FindProxyForURL() {{ return 'PROXY 127.0.0.1:{}'; }}", proxy.port());
    std::string page = "<html>Welcome to our hotel!</html>";
    std::atomic<int> read = 0;
    http::Server scripts({}, [&](http::Exchange& exchange) {
        if (exchange.path() == "/") return exchange.respond(302, {{"location", "moved"}});
        ++read;
        return exchange.respond(200, {}, page);
    });
    times::StoppedClock clock;
    PacBridge bridge([&] { return fmt::format("http://127.0.0.1:{}/", scripts.port()); });
    const http::Client client(
        {.proxy_for = [&](const auto&) { return http::ProxyChoice{bridge.address()}; }});
    const auto status = [&] { return client.fetch_now({.url = "http://host.test/"}).status; };
    for (int i = 0; i < 3; ++i) CHECK(status() == 502);
    CHECK(read == 1);
    page = script;
    clock.advance(std::chrono::minutes(1));
    CHECK(status() == 418);
}

TEST_CASE("a script whose server is gone goes on to count, and is not asked for at each request") {
    http::Server proxy({}, [](http::Exchange& exchange) { return exchange.respond(418); });
    std::atomic<int> asked = 0;
    http::Server scripts({}, [&](http::Exchange& exchange) {
        const auto script = fmt::format(
            "function FindProxyForURL() {{ return 'PROXY 127.0.0.1:{}'; }}", proxy.port());
        return ++asked == 1 ? exchange.respond(200, {}, script) : exchange.respond(500);
    });
    times::StoppedClock clock;
    PacBridge bridge([&] { return fmt::format("http://127.0.0.1:{}/", scripts.port()); });
    const http::Client client(
        {.proxy_for = [&](const auto&) { return http::ProxyChoice{bridge.address()}; }});
    const auto status = [&] { return client.fetch_now({.url = "http://host.test/"}).status; };
    CHECK(status() == 418);
    clock.advance(std::chrono::minutes(10));
    for (int i = 0; i < 3; ++i) CHECK(status() == 418);
    CHECK(asked == 2);
}
