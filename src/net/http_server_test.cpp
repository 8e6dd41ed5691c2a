/*
 * Starts HTTP servers with small coroutine handlers and talks to them byte by byte through
 * RawClient, so that framing, early ends and closed connections show exactly as a client sees
 * them. A test usually declares its promises and signals before the server, because the handler
 * refers to them from the server's side. Promises tell the test that a handler has reached some
 * point, and a Signal holds a handler back until the test lets it go on. ChunkReader is also
 * tested directly, without a server.
 */
#include "net/http_server.h"

#include <doctest/doctest.h>

#include <future>

#include "base/failure.h"
#include "net/http_head.h"
#include "support/patience.h"
#include "support/raw_client.h"

using namespace korvel;
using namespace korvel::http;
using namespace std::chrono_literals;

namespace {

// Removes the header line up to and including its line end, so that the rest can be compared as a
// whole. The search is case-sensitive: a "Date" that a handler has set itself stays.
std::string without_date(std::string response) {
    const auto start = response.find("date: ");
    if (start != response.npos) response.erase(start, response.find("\r\n", start) + 2 - start);
    return response;
}

// Names no port, so a test has to ask the server for `port()` before it connects.
Server serve(Handler handler) {
    return Server({.thread_name = "test-server"}, std::move(handler));
}

Task<void> echo(Exchange& exchange) {
    const auto body = co_await exchange.read_body(1 << 20);
    // `data` is read only after a complete body. Any other end gives "no body", which a test would
    // see in the response.
    const auto text = body.end == ReceivedBody::End::complete ? *body.data : "no body";
    co_await exchange.respond(200, {}, exchange.method() + " " + exchange.target() + " " + text);
}

}  // namespace

TEST_CASE("requests follow each other on one connection, whatever pieces they come in") {
    auto server = serve(echo);
    RawClient peer(server.port());
    // The first piece ends in the middle of the second request, so the server has to keep "GET
    // /next HT" while it answers the first. The length 20 is that of "POST /a?b=%20c hello": 4 + 1
    // + 9 + 1 + 5.
    peer.send("POST /a?b=%20c HTTP/1.1\r\nContent-Length: 5\r\n\r\nhelloGET /next HT");
    CHECK(without_date(peer.read_until("hello")) ==
          "HTTP/1.1 200 OK\r\ncontent-length: 20\r\n\r\nPOST /a?b=%20c hello");
    peer.send("TP/1.1\r\n");
    peer.send("\r\n");
    // The second request has no body, so the echoed text ends with the space after the target. The
    // blank line just before it shows that nothing of the first request leaked in.
    CHECK(peer.read_until("GET /next ").ends_with("\r\n\r\nGET /next "));

    // Sends one byte at a time, so each boundary between header, chunk size, data and trailer is
    // also a boundary between pieces. The sizes are hexadecimal: 3 for "abc", with an extension to
    // ignore, and 0a for the ten digits.
    for (const char c : std::string_view("PUT /c HTTP/1.1\r\ntransfer-encoding: chunked\r\n\r\n"
                                         "3;x=y\r\nabc\r\n0a\r\n0123456789\r\n0\r\nt: 1\r\n\r\n")) {
        peer.send({&c, 1});
    }
    CHECK(peer.read_until("789").ends_with("PUT /c abc0123456789"));
}

TEST_CASE("a response in pieces is framed as its client and its status allow") {
    auto server = serve([](Exchange& exchange) -> Task<void> {
        const int status = std::stoi(std::string(exchange.path().substr(1)));
        // Without a length, the framing depends on the client: chunks for HTTP/1.1, the end of the
        // connection for HTTP/1.0.
        std::optional<std::uint64_t> length;
        if (exchange.query() == "sized") length = 6;
        // The line break inside the value must come out as two spaces, or "y: 2" would become a
        // header of its own. The handler's "Date" also has to replace the server's own, whatever
        // its case.
        co_await exchange.begin_response(status, {{"x", "1\r\ny: 2"}, {"Date", "now"}}, length);
        co_await exchange.write("abc");
        // An empty piece must write nothing: as a chunk it would have size 0, which ends the body
        // too early.
        co_await exchange.write("");
        co_await exchange.write("def");
        co_await exchange.finish();
    });
    struct Case {
        std::string request, response;
    };
    // The handler writes its six bytes in each case, but the answers to HEAD and 304 must end
    // after the head. The HTTP/1.0 request comes last because its response closes the connection
    // that all cases share.
    const Case cases[] = {
        {"GET /200 HTTP/1.1",
         "HTTP/1.1 200 OK\r\nx: 1  y: 2\r\nDate: now\r\n"
         "transfer-encoding: chunked\r\n\r\n3\r\nabc\r\n3\r\ndef\r\n0\r\n\r\n"},
        {"GET /529?sized HTTP/1.1",
         "HTTP/1.1 529 \r\nx: 1  y: 2\r\nDate: now\r\ncontent-length: 6\r\n\r\nabcdef"},
        {"HEAD /200?sized HTTP/1.1",
         "HTTP/1.1 200 OK\r\nx: 1  y: 2\r\nDate: now\r\ncontent-length: 6\r\n\r\n"},
        {"GET /304 HTTP/1.1", "HTTP/1.1 304 Not Modified\r\nx: 1  y: 2\r\nDate: now\r\n\r\n"},
        {"GET /200 HTTP/1.0",
         "HTTP/1.1 200 OK\r\nx: 1  y: 2\r\nDate: now\r\nconnection: close\r\n\r\nabcdef"},
    };
    RawClient peer(server.port());
    for (const auto& [request, response] : cases) {
        CAPTURE(request);
        peer.send(request + "\r\n\r\n");
        // Compares everything read since the last case, so a stray body byte after HEAD or 304
        // would spoil the next comparison.
        CHECK(peer.read_until(response) == response);
    }
    CHECK(peer.read_all() == "");
}

TEST_CASE("the head of a response is sent before its first piece is ready") {
    Signal arrived;
    auto server = serve([&](Exchange& exchange) -> Task<void> {
        co_await exchange.begin_response(200, {});
        // Holds the body back until the client has read the head. If the head waited for the first
        // piece, the client would never get as far as `arrived.give()`.
        co_await arrived.wait();
        co_await exchange.write("abc");
        co_await exchange.finish();
    });
    RawClient peer(server.port());
    peer.send("GET / HTTP/1.1\r\n\r\n");
    CHECK(peer.read_until("\r\n\r\n").ends_with("chunked\r\n\r\n"));
    arrived.give();
    CHECK(peer.read_until("0\r\n\r\n") == "3\r\nabc\r\n0\r\n\r\n");
}

TEST_CASE("a response that fails on its way is cut, so that the client can tell") {
    // With "/forget", the handler just returns without `finish`, which has to count as a failure
    // too.
    auto server = serve([](Exchange& exchange) -> Task<void> {
        co_await exchange.begin_response(200, {});
        if (exchange.path() == "/cut-at-once") co_return exchange.cut();
        co_await exchange.write("abc");
        if (exchange.path() == "/cut") {
            exchange.cut();
        } else if (exchange.path() == "/throw") {
            throw Failure("the upstream broke");
        }
    });
    for (const std::string path : {"/cut", "/throw", "/forget"}) {
        CAPTURE(path);
        RawClient peer(server.port());
        peer.send("GET " + path + " HTTP/1.1\r\n\r\n");
        // The last chunk, "0", must be missing: its absence tells an HTTP/1.1 client that the body
        // is incomplete.
        CHECK(peer.read_all().ends_with("\r\n\r\n3\r\nabc\r\n"));

        // An HTTP/1.0 body has no chunks and ends with the connection, so an orderly close would
        // look like a complete response. Only a reset shows the difference.
        RawClient old(server.port());
        old.send("GET " + path + " HTTP/1.0\r\n\r\n");
        old.read_all();
        CHECK(old.was_reset);
    }
    RawClient peer(server.port());
    peer.send("GET /cut-at-once HTTP/1.1\r\n\r\n");
    CHECK(peer.read_all().ends_with("chunked\r\n\r\n"));
}

TEST_CASE("a response is cut if writing one of its pieces was stopped") {
    std::promise<void> given_up;
    auto server = serve([&](Exchange& exchange) -> Task<void> {
        co_await exchange.begin_response(200, {});
        // 64 MiB is meant to be far more than the socket buffers take while the client isn't
        // reading, so the write is still waiting when the millisecond is over.
        const std::string large(64 << 20, 'x');
        CHECK_FALSE(co_await within(1ms, exchange.write(large)));
        given_up.set_value();
        // Part of the large piece has been sent and its chunk is unfinished. Anything written now
        // would be taken for data of that chunk, so "more" must not reach the client.
        co_await exchange.write("more");
    });
    RawClient client(server.port());
    client.send("GET / HTTP/1.1\r\n\r\n");
    // The client must not read earlier, or it would make room for the write that has to get stuck.
    given_up.get_future().wait();
    CHECK(client.read_all().ends_with("xxx"));
}

TEST_CASE("a handler stops as soon as its client has gone, wherever it waits") {
    // Reports the end of the handler from a destructor, so it works however the coroutine is left,
    // even in the middle of a wait.
    struct Stopped {
        std::promise<void>& promise;
        ~Stopped() { promise.set_value(); }
    };
    std::promise<void> began, stopped;
    auto server = serve([&](Exchange& exchange) -> Task<void> {
        const Stopped at_end{stopped};
        if (exchange.path() == "/after-body") co_await exchange.read_body(100);
        if (exchange.path() == "/full") co_await exchange.begin_response(200, {});
        began.set_value();
        while (exchange.path() == "/full") co_await exchange.write(std::string(1 << 20, 'x'));
        co_await sleep_for(1h);
    });
    struct Case {
        std::string path;
        std::size_t body;
    };
    // The cases differ in what the handler waits for and in what lies unread: no body, a body
    // already read, a short or a long unread one, and a response that the client doesn't take.
    const Case cases[] = {
        {"/no-body", 0}, {"/after-body", 3}, {"/unread", 3}, {"/unread", 100'000}, {"/full", 0}};
    for (const auto& [path, size] : cases) {
        CAPTURE(path);
        // A promise can be set only once, so each round needs new ones. The handler refers to the
        // variables and therefore sees the replacements.
        began = {};
        stopped = {};
        RawClient peer(server.port());
        // The last field pads an empty string with "x" to `size` characters, so size 3 gives the
        // body "xxx" and size 0 none.
        peer.send(fmt::format("POST {} HTTP/1.1\r\ncontent-length: {}\r\n\r\n{:x<{}}", path, size,
                              "", size));
        // Closing before the handler runs would not test whether a waiting handler is stopped.
        began.get_future().wait();
        peer.close();
        CHECK(stopped.get_future().wait_for(patience) == std::future_status::ready);
    }
}

TEST_CASE("the client is asked for the body only when the handler reads it") {
    auto server = serve([](Exchange& exchange) -> Task<void> {
        if (exchange.path() == "/refuse") co_return co_await exchange.respond(403, {}, "no");
        co_await echo(exchange);
    });
    const std::string rest = " HTTP/1.1\r\nexpect: 100-continue\r\ncontent-length: 3\r\n\r\n";
    RawClient peer(server.port());
    peer.send("POST /read" + rest);
    // The client has not sent its body yet, so this interim response can only come from the
    // handler's attempt to read.
    CHECK(peer.read_until("\r\n\r\n") == "HTTP/1.1 100 Continue\r\n\r\n");
    peer.send("abc");
    CHECK(peer.read_until("abc").ends_with("POST /read abc"));
    peer.send("POST /refuse" + rest);
    // Compares all that is left on the connection: no "100 Continue" came before the refusal. The
    // connection closes, because the announced body was neither asked for nor read.
    CHECK(without_date(peer.read_all()) ==
          "HTTP/1.1 403 Forbidden\r\ncontent-length: 2\r\nconnection: close\r\n\r\nno");
}

TEST_CASE("a refused upload still gets its response") {
    auto server = serve([](Exchange& exchange) -> Task<void> {
        const auto body = co_await exchange.read_body(1000);
        co_await exchange.respond(body.end == ReceivedBody::End::too_large ? 413 : 500);
    });
    const std::string large(16 << 20, 'x');
    // Both framings announce 16 MiB, in decimal and as the hexadecimal chunk size 1000000. The
    // first gives the total in the head, the second only once the body has begun.
    for (const std::string framing :
         {"content-length: 16777216\r\n\r\n", "transfer-encoding: chunked\r\n\r\n1000000\r\n"}) {
        RawClient peer(server.port());
        peer.send("POST / HTTP/1.1\r\n" + framing).send(large);
        CHECK(peer.read_all().starts_with("HTTP/1.1 413 "));
        // Closing a socket with unread input can reset the connection, and the client might then
        // lose the response it hasn't read yet.
        CHECK_FALSE(peer.was_reset);
    }
}

TEST_CASE("a chunk's size is never taken for data, even if it arrives in parts") {
    ChunkReader chunks;
    for (const char c : std::string_view("1a;x=y\r\n")) {
        // After "1" alone, the size could be mistaken for 1 and the following "a" for data. The
        // size counts only once its line has ended: 1a is 16 + 10 = 26.
        CHECK(chunks.data_left() == 0);
        std::string_view input(&c, 1);
        REQUIRE(chunks.skip_framing(input));
    }
    CHECK(chunks.data_left() == 26);
}

TEST_CASE("a body is read to its end, and an early end is an error") {
    std::promise<std::string> outcome;
    auto server = serve([&](Exchange& exchange) -> Task<void> {
        std::size_t size = 0;
        try {
            while (const auto piece = co_await exchange.read_piece()) size += piece->size();
            outcome.set_value(std::to_string(size));
        } catch (const ClientGone&) {
            outcome.set_value("gone after " + std::to_string(size));
            // Leaves the answer to the server, which still sends 400 if the framing was malformed.
            // `read_piece` throws ClientGone for that as well as for an early end.
            throw;
        }
        co_await exchange.respond(204);
    });
    const std::string large(1'000'000, 'x');
    const std::string chunked = "transfer-encoding: chunked\r\n\r\n";
    struct Case {
        std::string start, outcome, response;
    };
    // Each start is followed by a million bytes, f4240 in hexadecimal. A length of 1000001
    // therefore lacks one byte, and the chunk of f4240 lacks what must follow it. After "1\r\na",
    // the "b" stands where a line end belongs, so one byte is counted. The last size is 2^64 + 1,
    // which would wrap to 1 in 64 bits.
    const Case cases[] = {
        {"content-length: 1000000\r\n\r\n", "1000000", "204 No Content\r\n"},
        {"content-length: 1000001\r\n\r\n", "gone after 1000000", ""},
        {chunked + "f4240\r\n", "gone after 1000000", ""},
        {chunked + "-1\r\n", "gone after 0", "400 Bad Request\r\n"},
        {chunked + "1\n", "gone after 0", "400 Bad Request\r\n"},
        {chunked + "1\r\nab", "gone after 1", "400 Bad Request\r\n"},
        {chunked + "10000000000000001\r\n", "gone after 0", "400 Bad Request\r\n"},
    };
    for (const auto& [start, expected, response] : cases) {
        CAPTURE(start);
        outcome = {};
        RawClient peer(server.port());
        // Ends only the sending direction, so the server sees the end of the input while the
        // client can still read the answer.
        peer.send("POST / HTTP/1.1\r\n" + start).send(large).end_sending();
        CHECK(outcome.get_future().get() == expected);
        CHECK(peer.read_until("\r\n").ends_with(response));
    }
}

TEST_CASE("malformed requests are refused, large ones are accepted") {
    auto server = serve(echo);
    struct Case {
        std::string request;
        int status;
    };
    // The limit for a head lies between 200,000 and 300,000 bytes, and holds even if no line ever
    // ends. The last cases with a body are refused because its end is ambiguous: two different
    // lengths, a length beside chunks, or a coding applied after "chunked".
    const Case cases[] = {
        {"GET / HTTP/1.1\r\na: " + std::string(200'000, 'x') + "\r\n\r\n", 200},
        {"\r\nM-SEARCH * HTTP/1.1\r\na: \xe4\xb8\xad\r\n\r\n", 200},
        {"GET / HTTP/1.1\r\na: " + std::string(300'000, 'x') + "\r\n\r\n", 431},
        {std::string(300'000, 'x'), 431},
        {"GET / HTTP/2.0\r\n\r\n", 400},
        {"GET /\r\n\r\n", 400},
        {"GET / HTTP/1.1\r\nno colon\r\n\r\n", 400},
        {"\x16\x03\x01 a secure greeting", 400},
        {"POST / HTTP/1.1\r\ncontent-length: -1\r\n\r\n", 400},
        {"POST / HTTP/1.1\r\ncontent-length: 1\r\ncontent-length: 2\r\n\r\n", 400},
        {"POST / HTTP/1.1\r\ncontent-length: 1\r\ntransfer-encoding: chunked\r\n\r\n", 400},
        {"POST / HTTP/1.1\r\ntransfer-encoding: chunked, gzip\r\n\r\n", 400},
    };
    for (const auto& [request, status] : cases) {
        // Keeps the report of a failure short, as some requests have 300,000 bytes.
        CAPTURE(request.substr(0, 60));
        RawClient peer(server.port());
        peer.send(request);
        CHECK(peer.read_until("\r\n").starts_with("HTTP/1.1 " + std::to_string(status)));
    }
}

TEST_CASE("a stopping server lets requests end in time, cuts the others and frees its port") {
    std::promise<void> began;
    Signal go_on;
    const Handler handler = [&](Exchange& exchange) -> Task<void> {
        began.set_value();
        if (exchange.path() == "/slow") co_await sleep_for(1h);
        co_await go_on.wait();
        co_await exchange.respond(200, {}, "done");
    };
    auto server = serve(handler);
    RawClient idle(server.port()), peer(server.port());
    peer.send("GET /quick HTTP/1.1\r\n\r\n");
    began.get_future().wait();
    // `stop` blocks until the running request has ended, and that request waits for `go_on`, which
    // this thread has to give.
    auto stopped = std::async(std::launch::async, [&] { return server.stop(patience); });
    // The idle connection closes only because the server is stopping. Waiting for that here makes
    // sure that "done" is sent by a server that already stops.
    CHECK(idle.read_all() == "");
    go_on.give();
    CHECK(peer.read_all().ends_with("done"));
    CHECK(stopped.get());
    CHECK_FALSE(RawClient(server.port()).connected);

    Server again({.thread_name = "test-server", .port = server.port()}, handler);
    // The port can be taken again after a stop, but not while `again` is listening on it.
    CHECK_THROWS_AS(Server({.port = server.port()}, handler), Failure);
    began = {};
    RawClient slow(again.port());
    slow.send("GET /slow HTTP/1.1\r\n\r\n");
    began.get_future().wait();
    // The handler sleeps for an hour, so the millisecond runs out and `stop` returns false. The
    // client gets no part of a response.
    CHECK_FALSE(again.stop(1ms));
    CHECK(slow.read_all() == "");
}

TEST_CASE("connections without a request are closed when there are too many") {
    std::promise<void> begun;
    Signal may_answer;
    // Four connections are allowed, and one is held by "/slow" throughout. The clients below keep
    // theirs open, so room for new ones appears only if the server closes some.
    Server server({.thread_name = "test-server", .workers = 1, .most_connections = 4},
                  [&](Exchange& exchange) -> Task<void> {
                      if (exchange.path() == "/slow") {
                          begun.set_value();
                          co_await may_answer.wait();
                      }
                      co_await exchange.respond(200, {}, "done");
                  });
    // This request gets its response although its body never arrives.
    const auto refused = "POST / HTTP/1.1\r\ncontent-length: 9\r\n\r\n";
    RawClient slow(server.port());
    slow.send("GET /slow HTTP/1.1\r\n\r\n");
    begun.get_future().wait();
    // A deque leaves its elements in place when it grows, and keeps all clients connected until
    // the test ends.
    std::deque<RawClient> strangers;
    // Half a request line doesn't make a request, so these connections may be closed without a
    // response.
    for (int i = 0; i < 20; ++i) strangers.emplace_back(server.port()).send("GET / HT");
    CHECK(strangers.front().read_all().empty());
    for (int i = 0; i < 20; ++i) {
        CHECK(strangers.emplace_back(server.port()).send(refused).read_until("done") != "");
    }

    RawClient next(server.port());
    CHECK(next.send("GET / HTTP/1.1\r\n\r\n").read_until("done").ends_with("done"));
    may_answer.give();
    // The slow request was running all the time and must have survived, although its connection is
    // the oldest.
    CHECK(slow.read_until("done").ends_with("done"));
}

TEST_CASE("the router chooses by method and path") {
    Router router;
    const auto say = [](std::string name) {
        // The coroutine reads `name` from the lambda object, not from a copy of its own, so the
        // stored handler has to outlive each call.
        return [name](Exchange& exchange, const Router::Parameters& parameters) -> Task<void> {
            co_await exchange.respond(200, {},
                                      fmt::format("{} {}", name, fmt::join(parameters, "|")));
        };
    };
    router.add("GET", "/health", say("health"));
    router.add("GET", "/package/{id}", say("package"));
    router.add("POST", "/package/{id}/part/{number}", say("part"));
    router.add("*", "/v1/{*rest}", say("any"));
    auto server = serve(router);

    struct Case {
        std::string request, response;
    };
    // A known path with the wrong method gives 405, an unknown path 404. `{id}` takes exactly one
    // segment, not empty and still encoded, while `{*rest}` also takes slashes but not nothing.
    // HEAD uses the GET route, without its body.
    const Case cases[] = {
        {"GET /health?x", "200 health "},
        {"POST /health", "405 "},
        {"GET /healthy", "404 "},
        {"GET /package/a%2Fb", "200 package a%2Fb"},
        {"GET /package/", "404 "},
        {"GET /package/a/b", "404 "},
        {"POST /package/a/part/7", "200 part a|7"},
        {"PATCH /v1/a/b", "200 any a/b"},
        {"GET /v1/", "404 "},
        {"HEAD /health", "200 "},
    };
    for (const auto& [request, response] : cases) {
        CAPTURE(request);
        RawClient peer(server.port());
        peer.send(request + " HTTP/1.1\r\nconnection: close\r\n\r\n");
        const auto text = peer.read_all();
        // "HTTP/1.1 " has 9 characters, so this joins the status and its space with the body: "200
        // " and "part a|7".
        CHECK(text.substr(9, 4) + text.substr(text.find("\r\n\r\n") + 4) == response);
    }
}
