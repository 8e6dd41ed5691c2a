/*
 * Runs the client against small servers on the loopback interface that send and expect exact
 * bytes, so a test decides what happens on the wire and when. A `Peer` accepts one connection for
 * each `Talk` it was given, in order, and runs that function on a thread of its own with a
 * `Connection` for raw input and output. Promises set the order of events between that thread and
 * the client's task. What a talk captures by reference must be declared before its `Peer`, because
 * the destructor of `Peer` waits for the talks to end.
 */
#include "net/http_client.h"

#include <doctest/doctest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "support/patience.h"

using namespace korvel;
using namespace korvel::http;
using namespace std::chrono_literals;

namespace {

// An accepted connection on which the test itself reads and writes the bytes.
class Connection {
 public:
    // Takes ownership of the socket. `over` stays with the `Peer`, which outlives its connections
    // because it joins their threads.
    Connection(int socket, const std::atomic<bool>& over) : socket_(socket), over_(over) {}
    Connection(const Connection&) = delete;
    ~Connection() {
        // After `reset` the descriptor is -1 and already closed.
        if (socket_ >= 0) close(socket_);
    }

    // Returns everything up to and including `end`.
    std::string read_until(std::string_view end) {
        // Bytes that arrived after `end` stay in `received_` for the next call, so two requests
        // that arrive together are still returned one by one.
        auto found = received_.find(end);
        while (found == received_.npos && receive()) found = received_.find(end);
        // If the connection ends before `end` arrives, the result is whatever came until then, and
        // it may be empty.
        const auto size = found == received_.npos ? received_.size() : found + end.size();
        auto text = received_.substr(0, size);
        received_.erase(0, size);
        return text;
    }
    void send(std::string_view text) {
        while (!text.empty()) {
            // A call may take only part of the text, so the loop goes on with the rest.
            // MSG_NOSIGNAL turns a write to a closed connection into an error instead of a SIGPIPE
            // that would end the test program. Such an error ends the sending silently.
            const auto sent = ::send(socket_, text.data(), text.size(), MSG_NOSIGNAL);
            if (sent <= 0) return;
            text.remove_prefix(sent);
        }
    }
    // Sends until the other end stops reading, and returns how much was sent.
    std::size_t send_until_stalled(std::size_t most) {
        const std::string block(64 << 10, 'x');
        std::size_t total = 0;
        pollfd writable{.fd = socket_, .events = POLLOUT};
        // Having no room in the socket for 200 ms counts as a stall. Since whole blocks are sent,
        // the total may exceed `most` by less than one block.
        while (total < most && poll(&writable, 1, 200) > 0) {
            // MSG_DONTWAIT makes the socket take what fits instead of blocking on the rest of a
            // block. A failed call returns -1, which must not be added to the unsigned total.
            total +=
                std::max<ssize_t>(0, ::send(socket_, block.data(), block.size(), MSG_DONTWAIT));
        }
        return total;
    }
    bool closed_within(std::chrono::milliseconds limit) {
        const auto deadline = std::chrono::steady_clock::now() + limit;
        while (std::chrono::steady_clock::now() < deadline) {
            // `receive` also fails when the `Peer` is being destroyed. That says nothing about the
            // client, so it doesn't count as closed.
            if (!receive()) return !over_;
        }
        return false;
    }
    void reset() {
        // With a linger time of zero, closing sends a reset instead of an orderly end.
        const linger at_once{.l_onoff = 1, .l_linger = 0};
        setsockopt(socket_, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
        close(std::exchange(socket_, -1));
    }

 private:
    bool receive() {
        pollfd readable{.fd = socket_, .events = POLLIN};
        // Waits in steps of 10 ms so that a talk notices the end of the test even if the client
        // stays connected and silent. Without this, joining its thread could hang.
        while (poll(&readable, 1, 10) == 0) {
            if (over_) return false;
        }
        char block[4096];
        const auto size = recv(socket_, block, sizeof block, 0);
        if (size > 0) received_.append(block, size);
        return size > 0;
    }

    int socket_;
    const std::atomic<bool>& over_;
    // Received, but not yet returned by `read_until`.
    std::string received_;
};

// A server that talks to each connection as the test says.
class Peer {
 public:
    using Talk = std::function<void(Connection&)>;

    explicit Peer(std::vector<Talk> talks) : listener_(socket(AF_INET, SOCK_STREAM, 0)) {
        // The port is left at zero, so the system picks a free one, and `getsockname` reads it
        // back.
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        REQUIRE(bind(listener_, reinterpret_cast<sockaddr*>(&address), size) == 0);
        getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
        origin_ = fmt::format("127.0.0.1:{}", ntohs(address.sin_port));
        listen(listener_, 8);
        thread_ = std::thread([this, talks = std::move(talks)] {
            for (const auto& talk : talks) {
                const auto accepted = accept(listener_, nullptr, nullptr);
                // The listener was shut down. Talks that got no connection are dropped.
                if (accepted < 0) return;
                // Copies `talk`, because the list it comes from belongs to the accepting thread,
                // which may end first. Each talk has its own thread, so a later connection is
                // served while an earlier one is still open.
                talks_.emplace_back([this, accepted, talk] {
                    Connection connection(accepted, over_);
                    talk(connection);
                });
            }
        });
    }
    explicit Peer(Talk talk) : Peer(std::vector{std::move(talk)}) {}
    ~Peer() {
        // The order matters. The flag releases talks that wait for input, and the shutdown wakes
        // `accept`. Once the accepting thread is joined, nothing adds to `talks_` any more, and
        // clearing it joins the talks. The listener's descriptor is closed last, when no thread
        // uses it.
        over_ = true;
        shutdown(listener_, SHUT_RDWR);
        thread_.join();
        talks_.clear();
        close(listener_);
    }

    std::string url(std::string_view path = "/") const {
        return fmt::format("http://{}{}", origin_, path);
    }
    const std::string& address() const { return origin_; }
    // New connections are refused afterwards.
    void stop_listening() { shutdown(listener_, SHUT_RDWR); }

 private:
    int listener_;
    std::string origin_;
    std::atomic<bool> over_ = false;
    std::vector<std::jthread> talks_;
    std::thread thread_;
};

// Answers one request after its head, then closes the connection, as the `Connection` ends with
// the talk. A response without a length is thereby complete, and one that announces more is cut
// off.
Peer::Talk answering(std::string response) {
    return [response](Connection& connection) {
        connection.read_until("\r\n\r\n");
        connection.send(response);
    };
}

// Returns the error that the request ends with, or nothing if it succeeds.
std::optional<RequestError> error_of(const Client& client, Request request) {
    try {
        // Other exceptions pass through and fail the test.
        client.fetch_now(std::move(request));
        return std::nullopt;
    } catch (const RequestError& error) {
        return error;
    }
}

}  // namespace

TEST_CASE("a request leaves exactly as listed and its response arrives unchanged") {
    std::string seen;
    const Peer peer([&](Connection& connection) {
        seen = connection.read_until("hello");
        // The client must skip the interim 103, keep the unusual reason, trim the spaces around "
        // 2 ", and leave the body alone although it is labelled gzip. The chunk holds three bytes,
        // the last of them not valid UTF-8. The trailer must not appear among the headers.
        connection.send(
            "HTTP/1.1 103 Early Hints\r\nlink: a\r\n\r\n"
            "HTTP/1.1 529 Site is overloaded\r\nX-A: 1\r\nx-a:  2 \r\nContent-Encoding: gzip\r\n"
            "Transfer-Encoding: chunked\r\n\r\n3\r\nab\xff\r\n0\r\nX-Trailer: t\r\n\r\n");
    });
    const auto response = Client().fetch_now({
        .method = "PURGE",
        .url = peer.url("/a/../b\xc3\xa9?q=%7e#part"),
        .headers = {{"X-b", "2"}, {"x-A", "\xff raw"}, {"X-b", "1"}, {"empty", ""}},
        .body = body_of("hello"),
    });
    // The path keeps its dots and raw bytes, and only the fragment is dropped. Repeated headers
    // keep their order and spelling.
    CHECK(seen ==
          "PURGE /a/../b\xc3\xa9?q=%7e HTTP/1.1\r\nHost: " + peer.address() +
              "\r\nX-b: 2\r\nx-A: \xff raw\r\nX-b: 1\r\nempty:\r\nContent-Length: 5\r\n\r\nhello");
    CHECK(response.status == 529);
    CHECK(response.reason == "Site is overloaded");
    CHECK(std::ranges::equal(response.headers, Headers{{"X-A", "1"},
                                                       {"x-a", "2"},
                                                       {"Content-Encoding", "gzip"},
                                                       {"Transfer-Encoding", "chunked"}}));
    CHECK(response.body == "ab\xff");
}

TEST_CASE("failures tell whether a connection was made and whether time ran out") {
    const auto babble = [](Connection& connection) { connection.send("what?"); };
    const auto silent = [](Connection& connection) { connection.closed_within(5s); };
    // Announces nine bytes but sends four, so the close comes too early. `cut_chunk` does the same
    // within a chunk.
    const auto cut = answering("HTTP/1.1 200 OK\r\ncontent-length: 9\r\n\r\nhalf");
    const auto cut_chunk =
        answering("HTTP/1.1 200 OK\r\ntransfer-encoding: chunked\r\n\r\n9\r\nhalf");
    const auto no_tunnel = answering("HTTP/1.1 403 Forbidden\r\ncontent-length: 0\r\n\r\n");
    const auto reset = [](Connection& connection) {
        // Reading the request first makes sure that the reset hits an exchange that has begun, not
        // the connecting.
        connection.read_until("\r\n\r\n");
        connection.reset();
    };
    struct Case {
        std::string name;
        Peer::Talk talk;
        std::string url;  // {} is the peer's address.
        bool connecting, timed_out;
        // The one detail flag that must be set. If null, all three that are compared below must be
        // false.
        bool RequestError::* reason = nullptr;
    };
    // The host name of 64 letters exceeds the 63 that DNS allows for a label, so it can't exist on
    // any network.
    const Case cases[] = {
        {"refused", nullptr, "http://{}/", true, false, &RequestError::refused},
        {"no such host", nullptr, "http://" + std::string(64, 'x') + "/", true, false,
         &RequestError::unknown_host},
        {"no TLS", babble, "https://{}/", true, false, &RequestError::tls_failed},
        {"slow handshake", silent, "https://{}/", true, true},
        {"slow answer", silent, "http://{}/", false, true},
        {"proxy refuses", no_tunnel, "https://host.test/", true, false},
        {"reset", reset, "http://{}/", false, false},
        {"no answer", answering(""), "http://{}/", false, false},
        {"cut head", answering("HTTP/1.1 200 OK\r\ncontent-"), "http://{}/", false, false},
        {"cut body", cut, "http://{}/", false, false},
        {"cut chunk", cut_chunk, "http://{}/", false, false},
        {"not an address", nullptr, "http://good\\@{}/", false, false},
    };
    for (const auto& [name, talk, url, connecting, timed_out, reason] : cases) {
        CAPTURE(name);
        // A case without a talk needs a port where nobody listens. This `Peer` obtains a free one
        // and is destroyed once its address is known.
        std::optional<Peer> peer(std::in_place, std::vector<Peer::Talk>());
        if (talk) peer.emplace(talk);
        const auto address = peer->address();
        if (!talk) peer.reset();

        // The peer acts as the proxy in one case. The short timeout is set just where time has to
        // run out, so a slow machine can't turn another failure into a timeout.
        const Client client({
            .proxy_for =
                [&](const std::string&) {
                    return ProxyChoice{name == "proxy refuses" ? "http://" + address : ""};
                },
            .timeout = timed_out ? std::optional(100ms) : std::nullopt,
        });
        const auto error = error_of(client, {.url = fmt::format(fmt::runtime(url), address)});
        REQUIRE(error);
        CAPTURE(error->message());
        CHECK(error->connecting == connecting);
        CHECK(error->unreachable == (connecting && name != "proxy refuses"));
        CHECK(error->timed_out == timed_out);
        // Comparing with the expected member checks both directions: the flag is set in its own
        // case and clear in the others.
        CHECK(error->unknown_host == (reason == &RequestError::unknown_host));
        CHECK(error->tls_failed == (reason == &RequestError::tls_failed));
        CHECK(error->refused == (reason == &RequestError::refused));
    }
}

TEST_CASE("a body over the limit is refused, announced or not") {
    // Both bodies have six bytes against a limit of five. The first head announces that, while
    // with the second the client learns it only by reading.
    for (const std::string head : {"content-length: 6", "connection: close"}) {
        CAPTURE(head);
        const Peer peer(answering("HTTP/1.1 200 OK\r\n" + head + "\r\n\r\n123456"));
        try {
            Client().fetch_now({.url = peer.url()}, 5);
            // doctest leaves the test with an exception of its own here, which the handler below
            // doesn't catch.
            FAIL("taken");
        } catch (const RequestError& error) {
            CHECK(error.too_large);
        }
    }
}

TEST_CASE("connections are kept, and a POST is never sent twice") {
    for (const std::string body : {"body", ""}) {
        CAPTURE(body);
        std::atomic<int> posts = 0;
        const Peer::Talk talk = [&](Connection& connection) {
            connection.read_until("\r\n\r\n");
            connection.send("HTTP/1.1 200 OK\r\ncontent-length: 0\r\n\r\n");
            // Takes the second request on the same connection and closes without an answer. The
            // count rises before the close, so it is up to date when the client sees the error.
            if (connection.read_until("\r\n\r\n" + body).starts_with("POST")) ++posts;
        };
        // The second talk is there for a repeated POST on a new connection, which would raise the
        // count to 2.
        const Peer peer({talk, [&](Connection& connection) {
                             if (connection.read_until("\r\n\r\n").starts_with("POST")) ++posts;
                         }});
        const auto exchange = [](std::string url, std::string body) -> Task<void> {
            const Client client;
            co_await client.fetch({.url = url});
            co_await client.fetch({.method = "POST", .url = url, .body = body_of(body)});
        };
        CHECK_THROWS_AS(Runtime::shared().run(exchange(peer.url(), body)), RequestError);
        CHECK(posts == 1);
    }
}

TEST_CASE(
    "a request that the server has taken counts as sent, whatever happens to the connection") {
    // The talk needs the `Peer` that it is passed to, so the pointer is filled in afterwards. That
    // is early enough, because the talk uses it only after two requests, which are sent later.
    Peer* server = nullptr;
    Peer peer([&](Connection& connection) {
        connection.read_until("\r\n\r\n");
        connection.send("HTTP/1.1 200 OK\r\ncontent-length: 0\r\n\r\n");
        connection.read_until("\r\n\r\nbody");
        // Without this, the system would still complete new connections although nothing accepts
        // them. Now another attempt would be refused, and its error would hide that the POST had
        // already been taken.
        server->stop_listening();
    });
    server = &peer;
    const auto exchange = [](std::string url) -> Task<void> {
        const Client client;
        co_await client.fetch({.url = url});
        co_await client.fetch({.method = "POST", .url = url, .body = body_of("body")});
    };
    try {
        Runtime::shared().run(exchange(peer.url()));
        FAIL("answered");
    } catch (const RequestError& error) {
        CAPTURE(error.message());
        CHECK_FALSE(error.connecting);
        CHECK_FALSE(error.unreachable);
    }
}

TEST_CASE("a kept connection isn't reused if the server has sent something since") {
    // `answered` tells the server that the client has the first response. `given_up` tells the
    // client that the unrequested message has been sent.
    std::promise<void> answered, given_up;
    const Peer peer({[&](Connection& connection) {
                         connection.read_until("\r\n\r\n");
                         connection.send("HTTP/1.1 200 OK\r\ncontent-length: 0\r\n\r\n");
                         answered.get_future().wait();
                         // Before it closes the connection, the server sends a message that answers
                         // no request. TLS servers do so, too.
                         connection.send("HTTP/1.1 408 Timeout\r\ncontent-length: 0\r\n\r\n");
                         given_up.set_value();
                     },
                     answering("HTTP/1.1 200 OK\r\ncontent-length: 0\r\n\r\n")});
    // The coroutine reaches its captures through this lambda object, so the object must exist
    // until `run` returns.
    const auto exchange = [&]() -> Task<int> {
        const Client client;
        co_await client.fetch({.url = peer.url()});
        answered.set_value();
        // Waiting for the future directly would block the worker that runs this task.
        co_await blocking([&] { given_up.get_future().wait(); });
        co_return (co_await client.fetch({.method = "POST", .url = peer.url()})).status;
    };
    // On the old connection, the POST would take the 408 for its answer. The 200 comes from the
    // second talk.
    CHECK(Runtime::shared().run(exchange()) == 200);
}

TEST_CASE("a response that comes before the whole body was sent is accepted") {
    struct Case {
        std::string status;
        // The server answers without having read anything.
        bool unasked = false;
    };
    for (const auto& [status, unasked] : {Case{"413 Too Large"}, {"200 OK"}, {"200 OK", true}}) {
        CAPTURE(status);
        CAPTURE(unasked);
        std::promise<void> answered, received;
        const Peer peer([&](Connection& connection) {
            if (!unasked) connection.read_until("\r\n\r\n");
            connection.send("HTTP/1.1 " + status + "\r\ncontent-length: 2\r\n\r\nno");
            answered.set_value();
            // Wait until the client has the response: closing with unread input sends a reset,
            // which may overtake it.
            received.get_future().wait_for(patience);
        });
        // A body of 16 MiB is far more than the server reads, so the client is still sending when
        // the response arrives.
        const auto response = Client().fetch_now({
            .method = "POST",
            .url = peer.url(),
            .body = body_of(std::string(16 << 20, 'x')),
            .may_send =
                [&] {
                    // Holds the request back until the response is already on its way.
                    if (unasked) answered.get_future().wait();
                    return true;
                },
        });
        // If the request throws, this is skipped, and the server's wait ends after `patience`
        // instead of blocking the destructor of `peer`.
        received.set_value();
        CHECK(response.status == std::stoi(status));
        CHECK(response.body == "no");
    }
}

TEST_CASE(
    "a slow reader slows the server down, and the server notices at once when the reader leaves") {
    std::size_t sent = 0;
    std::promise<void> stalled;
    std::promise<bool> closed;
    const Peer peer([&](Connection& connection) {
        connection.read_until("\r\n\r\n");
        connection.send("HTTP/1.1 200 OK\r\n\r\n");
        // Written before `stalled` is set, and the reader waits for that promise, so the test can
        // read `sent` without a lock.
        sent = connection.send_until_stalled(100 << 20);
        stalled.set_value();
        // Guarantees that the reader finds its 20 MiB however little was sent before the stall.
        connection.send(std::string(20 << 20, 'y'));
        closed.set_value(connection.closed_within(patience));
    });
    const auto read = [](std::string url, std::promise<void>& stalled) -> Task<std::size_t> {
        // The temporary client is gone after this statement, while the stream goes on.
        auto stream = co_await Client().open({.url = url});
        co_await blocking([&] { stalled.get_future().wait(); });
        // Stops at 20 MiB, before the response ends. If 6 MiB were sent before the stall, 26 MiB
        // are on offer, and the stream is destroyed with the rest outstanding.
        std::size_t received = 0;
        while (received < (20 << 20)) received += (co_await stream->read())->size();
        co_return received;
    };
    CHECK(Runtime::shared().run(read(peer.url(), stalled)) >= (20 << 20));
    // Had the client read ahead without limit, the server would have got rid of up to 100 MiB
    // before anyone called `read`.
    CHECK(sent < (20 << 20));
    CHECK(closed.get_future().get());
}

TEST_CASE("stopping a task ends its request") {
    std::promise<void> asked;
    std::promise<bool> closed;
    const Peer peer([&](Connection& connection) {
        connection.read_until("\r\n\r\n");
        asked.set_value();
        closed.set_value(connection.closed_within(patience));
    });
    const auto wait = [](std::string url) -> Task<void> { co_await Client().fetch({.url = url}); };
    auto running = Runtime::shared().start(wait(peer.url()));
    // Stopping earlier could end the task before the server has seen a request.
    asked.get_future().wait();
    running.stop();
    CHECK(closed.get_future().get());
}

TEST_CASE("a request takes the chosen proxy whatever the environment says") {
    // Obeying either variable would lead the request past the chosen proxy.
    setenv("http_proxy", "http://127.0.0.1:9", 1);
    setenv("no_proxy", "*", 1);
    std::string seen;
    const Peer proxy([&](Connection& connection) {
        seen = connection.read_until("\r\n\r\n");
        connection.send("HTTP/1.1 200 OK\r\ncontent-length: 0\r\n\r\n");
    });
    const Client client(
        {.proxy_for = [&](const std::string&) { return ProxyChoice{proxy.url("")}; }});
    CHECK(client.fetch_now({.url = "http://host.test/a?b"}).ok());
    // A proxy gets the whole URL in the request line, while Host names the target.
    CHECK(seen == "GET http://host.test/a?b HTTP/1.1\r\nHost: host.test\r\n\r\n");

    // The proxy's single talk is used up, so this answer can only come from `direct`: loopback
    // addresses bypass the proxy.
    const Peer direct(answering("HTTP/1.1 200 OK\r\ncontent-length: 0\r\n\r\n"));
    CHECK(client.fetch_now({.url = direct.url()}).ok());
    // The environment belongs to the whole process, so later tests would see these values.
    unsetenv("http_proxy");
    unsetenv("no_proxy");

    const Client useless({.proxy_for = [](const std::string&) {
        // The slash in the password and the port that is no number make this address hard to
        // split. The check below looks for the password's first letters, so it also finds a
        // message that shows just a part.
        return ProxyChoice{"http://user:sec/ret@proxy.test:x"};
    }});
    const auto error = error_of(useless, {.url = "http://host.test/"});
    REQUIRE(error);
    CHECK(error->connecting);
    CHECK(!error->message().contains("sec"));
}
