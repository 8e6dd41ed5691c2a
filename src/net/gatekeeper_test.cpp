#include "net/gatekeeper.h"

#include <doctest/doctest.h>

#include <atomic>

#include "net/http_server.h"
#include "support/raw_client.h"

using namespace korvel;
using namespace std::chrono_literals;

namespace {

constexpr std::string_view refusal =
    "HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n";

// Admits requests for "/in", and turns them into requests for "/".
std::optional<std::string> admit(const std::string& head) {
    if (!head.starts_with("GET /in ")) return {};
    return "GET / " + head.substr(8);
}

}  // namespace

TEST_CASE("an admitted connection is forwarded in both directions, every other one is refused") {
    http::Server server({}, [](http::Exchange& exchange) -> Task<void> {
        const auto body = co_await exchange.read_body(1 << 20);
        co_await exchange.respond(200, {}, exchange.target() + " " + *body.data);
    });
    std::atomic<bool> listens = false;
    std::optional<Gatekeeper> door;
    door.emplace("door", Gatekeeper::Rules{admit, [&]() -> std::optional<std::uint16_t> {
                                               if (!listens) return {};
                                               return server.port();
                                           }});

    CHECK(RawClient(door->port()).send("GET / HTTP/1.1\r\n\r\n").read_all() == refusal);
    CHECK(RawClient(door->port()).send(std::string(40'000, 'x')).read_all() == "");

    // What follows the head is also forwarded, once the server listens.
    RawClient client(door->port());
    client.send("GET /in HTTP/1.1\r\nHost: a\r\nConte").send("nt-Length: 3\r\n\r\nabc");
    std::this_thread::sleep_for(50ms);
    listens = true;
    CHECK(client.read_until("abc").ends_with("\r\n\r\n/ abc"));
    client.send("GET /next HTTP/1.1\r\nHost: a\r\n\r\n");
    CHECK(client.read_until("/next ").ends_with("\r\n\r\n/next "));
    client.end_sending();
    CHECK(client.read_all() == "");

    RawClient open(door->port());
    open.send("GET /in HTTP/1.1\r\nHost: a\r\n\r\n");
    CHECK(open.read_until("/ ").ends_with("/ "));
    door.reset();
    CHECK(open.read_all() == "");
}

TEST_CASE("other users of this computer are refused, whatever they send" *
          doctest::skip(geteuid() != 0)) {
    std::atomic<int> asked = 0;
    http::Server server({}, [&](http::Exchange& exchange) {
        ++asked;
        return exchange.respond(200);
    });
    const Gatekeeper door("door", {admit, [&] { return server.port(); }});
    for (const auto port : {server.port(), door.port()}) {
        const AsAnotherUser somebody;
        RawClient client(port);
        CHECK(client.send("GET /in HTTP/1.1\r\n\r\n").read_until("\r\n").contains(" 403 "));
        // Another user's proxy may have sent our own user's request. The response then tells our
        // user how to make programs connect without that proxy.
        if (port == server.port()) CHECK(client.read_all().contains("NO_PROXY=127.0.0.1,"));
    }
    CHECK(asked == 0);
}

TEST_CASE("another user who has taken the server's port gets no request") {
    const auto answering = [](std::string name) {
        return [name](http::Exchange& exchange) { return exchange.respond(200, {}, name); };
    };
    http::Server server({}, answering("ours")), stranger({}, answering("theirs"));
    std::atomic<int> asked = 0;
    const Gatekeeper door("door", {admit, [&]() -> std::optional<std::uint16_t> {
                                       return asked++ == 0 ? stranger.port() : server.port();
                                   }});
    RawClient client(door.port());
    client.send("GET /in HTTP/1.1\r\n\r\n").end_sending();
    CHECK(client.read_all().ends_with("\r\n\r\nours"));
}
