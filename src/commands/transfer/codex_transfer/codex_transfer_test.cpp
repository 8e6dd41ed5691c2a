/*
 * Tests the address choice, the phone's HTTP routes, the comparison of histories and the storage
 * estimate. The route tests run a real server on a LanServerState and talk to it over the loopback
 * address, once with an ordinary client and once with raw connections that can stop in the middle
 * of an upload. The comparison tests build short conversations from strings of letters.
 */
#include <doctest/doctest.h>

#include "base/times.h"
#include "commands/transfer/codex_transfer/merge.h"
#include "commands/transfer/codex_transfer/session.h"
#include "net/http_client.h"
#include "support/raw_client.h"
#include "support/test_home.h"

namespace desktop_lib::commands::codex_transfer {

namespace {

std::uint32_t address(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d) {
    return a << 24 | b << 16 | c << 8 | d;
}

// Returns a conversation in which each letter is an event that follows the one before it.
PortableConversation history(std::string_view letters) {
    PortableConversation conversation{.conversation_id = "conv"};
    for (const auto letter : letters) {
        const std::string id(1, letter);
        // Takes the old heads as parents and makes the new event the only head. "abc" gives a
        // without parents, b after a, c after b, and the head c. An empty string leaves no events
        // and no heads.
        auto parents = std::exchange(conversation.heads, {id});
        conversation.events.push_back(
            {.event_id = id, .parent_event_ids = std::move(parents), .kind = "user.message"});
    }
    return conversation;
}

}  // namespace

TEST_CASE("phones are told the addresses that they can reach, the likeliest first") {
    const auto home = address(192, 168, 1, 20), office = address(10, 0, 0, 5),
               unrouted = address(169, 254, 3, 4), last = address(172, 31, 255, 254);
    CHECK(reachable({home, unrouted, office, address(127, 0, 0, 1), address(8, 8, 8, 8), home, last,
                     address(172, 32, 0, 1)}) ==
          std::vector<std::uint32_t>{office, last, home, unrouted});

    std::vector<std::uint32_t> many{unrouted};
    for (std::uint32_t i = 0; i < 9; ++i) many.push_back(office + i);
    CHECK(reachable(many).back() == office + 7);
    // Containers can have many networks. The address in the router's network must not be left out.
    many.push_back(home);
    // By rank alone, `home` would come after nine office addresses and be cut off. Naming it in
    // the second argument keeps a place for it within the limit of eight.
    const auto chosen = reachable(many, {home});
    CHECK(chosen.size() == 8);
    CHECK(chosen.back() == home);
}

TEST_CASE("a phone may ask until it has fetched everything, and never after its time") {
    // With the clock stopped, the expiry can be hit exactly: 600'000 ms are the ten minutes by
    // which the clock advances below.
    times::StoppedClock clock;
    const auto now = static_cast<std::uint64_t>(times::now_ms());
    LanServerState state{
        .token = "secret", .expires_at = now + 600'000, .packages = {{.id = "one"}, {.id = "two"}}};
    // The state is declared before the server, so it is destroyed after it.
    const http::Server server({}, lan_routes(state));
    const auto ask = [&](std::string method, std::string_view path) {
        const auto url =
            fmt::format("http://127.0.0.1:{}/v1/chat-transfer/{}", server.port(), path);
        return http::Client()
            .fetch_now({std::move(method), url, {{"authorization", "Bearer secret"}}})
            .status;
    };
    // One finished package of two leaves the manifest available. After the second it is gone, but
    // the phone may still repeat its last "complete", for example if the answer got lost.
    CHECK(ask("POST", "complete/one") == 204);
    CHECK(ask("GET", "manifest") == 200);
    CHECK(ask("POST", "complete/two") == 204);
    CHECK(ask("GET", "manifest") == 410);
    CHECK(ask("POST", "complete/two") == 204);
    clock.advance(std::chrono::minutes(10));
    CHECK(ask("POST", "complete/two") == 410);
}

TEST_CASE(
    "a package can be sent again while its first upload hangs, and the inbox keeps its limit") {
    const TestHome home;
    LanServerState state{.token = "secret",
                         .expires_at = static_cast<std::uint64_t>(times::now_ms()) + 600'000};
    state.inbox = std::make_unique<LanInbox>();
    auto& inbox = *state.inbox;
    inbox.folder = home.path();
    std::vector<std::string> announced;
    inbox.on_received = [&](const auto& package) { announced.push_back(package.id); };
    const http::Server server({}, lan_routes(state));

    // Sends half of the package. The server has begun to store it when this returns.
    const auto begin = [&](RawClient& phone, std::string_view id) {
        // The body is announced as 4 bytes, "ab" now and "cd" in `finish`. Waiting for "100
        // Continue" between header and body makes the order of the uploads certain.
        phone.send(
            fmt::format("POST /v1/chat-transfer/upload/{} HTTP/1.1\r\nhost: a\r\n"
                        "authorization: Bearer secret\r\ncontent-length: 4\r\n"
                        "expect: 100-continue\r\n\r\n",
                        id));
        phone.read_until("100 Continue\r\n\r\n");
        phone.send("ab");
    };
    const auto finish = [](RawClient& phone) { return phone.send("cd").read_until("\r\n"); };

    RawClient lost(server.port()), again(server.port());
    // Both uploads of "one" are open at once, and the later one finishes first. The first then
    // succeeds as well, but without a second announcement or file.
    begin(lost, "one");
    begin(again, "one");
    CHECK(finish(again) == "HTTP/1.1 200 OK\r\n");
    CHECK(finish(lost) == "HTTP/1.1 200 OK\r\n");
    CHECK(announced == std::vector<std::string>{"one"});
    CHECK(files::entries(home.path()) == std::vector{home / "one"});

    // Leave room for only one more package in the inbox.
    inbox.received.with([](auto& received) { received.resize(49); });
    RawClient slow(server.port()), fast(server.port());
    begin(slow, "slow");
    begin(fast, "fast");
    CHECK(finish(fast) == "HTTP/1.1 200 OK\r\n");
    CHECK(finish(slow) == "HTTP/1.1 409 Conflict\r\n");
    // The files are "one" and "fast"; the refused upload leaves none behind.
    CHECK(files::entries(home.path()).size() == 2);
}

TEST_CASE("two histories of a conversation are compared by what they share") {
    struct Case {
        std::string_view here, arriving;
        Relation relation;
    };
    const Case cases[] = {
        {"abc", "abc", Relation::same},       {"abc", "ab", Relation::newer_here},
        {"ab", "abc", Relation::newer_there}, {"abc", "abd", Relation::branched},
        {"abc", "xyz", Relation::unrelated},  {"", "ab", Relation::newer_there},
        {"abc", "acb", Relation::unrelated},  // the same ids, but "b" and "c" follow other events
    };
    for (const auto& [here, arriving, relation] : cases) {
        CAPTURE(arriving);
        const auto local = history(here);
        CHECK(merge::compare("conv", local.heads, local.events, history(arriving)) == relation);
    }
    // Without local events, a conversation with the same id would be newer there, as in the case
    // of "" and "ab". A different id makes it unrelated.
    CHECK(merge::compare("other", {}, {}, history("a")) == Relation::unrelated);
}

TEST_CASE("a phone is told how much room a conversation needs") {
    // The package has 1 byte and the account id 8, so nearly all of the expected size is overhead.
    CHECK(estimated_mobile_storage_bytes({.conversation_id = "conv_12345", .title = "title"}, 1,
                                         8) == 24'576);
}

}  // namespace desktop_lib::commands::codex_transfer
