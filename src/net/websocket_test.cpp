/*
 * Tests both ends of WebSocket connections over real sockets on this machine. Clients run in a
 * runtime of their own, or are a `RawClient` where the exact bytes matter. For TLS, a small server
 * on OpenSSL speaks just enough of the protocol to greet a client.
 */
#include "net/websocket.h"

#include <doctest/doctest.h>
#include <openssl/sha.h>
#include <openssl/ssl.h>

#include <future>

#include "base/crypto.h"
#include "base/failure.h"
#include "net/http_server.h"
#include "support/patience.h"
#include "support/raw_client.h"
#include "support/test_home.h"

using namespace korvel;
using namespace korvel::http;
using namespace std::literals;

namespace {

std::string address(const Server& server, const std::string& path = "/") {
    return fmt::format("ws://127.0.0.1:{}{}", server.port(), path);
}

Task<void> connected(std::string url) {
    co_await connect_websocket(url, {}, 1000);
}

// Blocks until the task is done. A failure in the task comes out of this call, which the tests of
// refused connections rely on.
void run(Task<void> task) {
    Runtime runtime("test-client", 1);
    runtime.run(std::move(task));
}

constexpr std::string_view upgrade =
    "GET / HTTP/1.1\r\nhost: a\r\nconnection: upgrade\r\nupgrade: websocket\r\n"
    "sec-websocket-version: 13\r\nsec-websocket-key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n";

// A TLS server that accepts WebSocket connections, one at a time, and sends "hi" on each.
class TlsGreeter {
 public:
    TlsGreeter(const files::Path& certificate, const files::Path& key)
        : context_(SSL_CTX_new(TLS_server_method())), listener_(::socket(AF_INET, SOCK_STREAM, 0)) {
        SSL_CTX_use_certificate_file(context_, certificate.c_str(), SSL_FILETYPE_PEM);
        SSL_CTX_use_PrivateKey_file(context_, key.c_str(), SSL_FILETYPE_PEM);
        ::listen(listener_, 8);
        // Starts last, when the certificate is loaded and the listener is open. `accept` returns
        // -1 once the destructor shuts the listener down, which ends the loop.
        thread_ = std::thread([this] {
            for (int client; (client = ::accept(listener_, nullptr, nullptr)) >= 0;
                 ::close(client)) {
                greet(client);
            }
        });
    }
    ~TlsGreeter() {
        ::shutdown(listener_, SHUT_RDWR);
        // The thread uses the listener and the context, so it must have ended before they are
        // freed.
        thread_.join();
        ::close(listener_);
        SSL_CTX_free(context_);
    }
    // The listener is never bound to a port, so the system picks one in `listen` and has to be
    // asked for its number.
    std::uint16_t port() const {
        sockaddr_in place{};
        socklen_t size = sizeof place;
        ::getsockname(listener_, reinterpret_cast<sockaddr*>(&place), &size);
        return ntohs(place.sin_port);
    }

 private:
    void greet(int client) {
        const std::unique_ptr<SSL, void (*)(SSL*)> tls(SSL_new(context_), SSL_free);
        SSL_set_fd(tls.get(), client);
        if (SSL_accept(tls.get()) != 1) return;
        std::array<char, 4096> space;
        const std::string request(space.data(), SSL_read(tls.get(), space.data(), space.size()));
        const auto name = request.find("Sec-WebSocket-Key: ");
        // The header's name with its colon and space has 19 characters, and the key, 16 bytes in
        // base64, has 24. The client expects the SHA-1 hash of the key joined with this fixed text
        // from the WebSocket standard.
        const auto key = request.substr(name + 19, 24) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
        std::string digest(SHA_DIGEST_LENGTH, 0);
        SHA1(reinterpret_cast<const unsigned char*>(key.data()), key.size(),
             reinterpret_cast<unsigned char*>(digest.data()));
        // The greeting is one unmasked frame: 0x81 marks a final text frame, and 2 is its length.
        // It goes out together with the response, so the client must not lose bytes that follow
        // the handshake.
        const auto response =
            "HTTP/1.1 101 Switching Protocols\r\nupgrade: websocket\r\nconnection: upgrade\r\n"
            "sec-websocket-accept: " +
            crypto::to_base64(digest) + "\r\n\r\n\x81\x02hi";
        SSL_write(tls.get(), response.data(), static_cast<int>(response.size()));
        // Waits until the client sends something or leaves, so that the connection isn't closed
        // while the greeting is still unread.
        SSL_read(tls.get(), space.data(), space.size());
    }

    SSL_CTX* context_;
    int listener_;
    std::thread thread_;
};

}  // namespace

TEST_CASE("text and binary messages of any size arrive whole in both directions") {
    Server server({}, [](Exchange& exchange) -> Task<void> {
        const auto socket = co_await accept_websocket(exchange, 4 << 20);
        co_await socket->write(exchange.target() + " " + exchange.headers().get("x-device").data());
        while (const auto message = co_await socket->read()) {
            co_await socket->write(message->data, message->binary);
        }
        CHECK(socket->close_code() == 4001);
    });
    run([](std::string url) -> Task<void> {
        const auto socket = co_await connect_websocket(url, {{"x-device", "mine"}}, 4 << 20);
        CHECK((co_await socket->read())->data == "/a?b=1 mine");
        for (const std::string& data :
             {std::string(), std::string("你好"), std::string(3 << 20, 'x')}) {
            // The sizes are 0, 6 and 3145728 bytes, so only the last message is sent as binary. It
            // stays below the limit of 4 MiB.
            const bool binary = data.size() > 100;
            co_await socket->write(data, binary);
            const auto response = co_await socket->read();
            CHECK((response && response->data == data && response->binary == binary));
        }
        co_await socket->close(4001);
    }(address(server, "/a?b=1")));
    CHECK(server.stop(patience));
}

TEST_CASE("both ends learn how the other has closed the connection") {
    struct Case {
        std::string_view sends;
        std::uint16_t code;
        std::string_view response;
    };
    // `sends` is what a client sends, as raw WebSocket frames. They are masked with 0, which leaves
    // their data readable here.
    const Case cases[] = {
        {"", 1006, ""},
        {"\x81\x85\0\0\0\0he"sv, 1006, ""},
        {"\x88\x82\0\0\0\0\x03\xe9"sv, 1001, "\x88\x02\x03\xe9"},
        {"\x82\xfe\x03\xe9\0\0\0\0"sv, 1009, "\x88\x02\x03\xf1"},
    };
    std::promise<std::uint16_t> code;
    Server server({}, [&](Exchange& exchange) -> Task<void> {
        const auto socket = co_await accept_websocket(exchange, 1000);
        while (co_await socket->read()) {
        }
        code.set_value(socket->close_code());
    });
    // The second case announces 5 bytes (0x85 without the mask bit) but sends 2. The third closes
    // with 0x03e9, which is 1001. The fourth announces 0x03e9 bytes, one more than the limit of
    // 1000, and gets 0x03f1, which is 1009, although none of its data was sent.
    for (const auto& [sends, expected, response] : cases) {
        CAPTURE(expected);
        // A promise takes only one value, so each case needs a new one before its client connects.
        code = {};
        RawClient client(server.port());
        client.send(upgrade);
        CHECK(client.read_until("\r\n\r\n").find("s3pPLMBiTxaQ9kYGzzhZRbK+xOo=") !=
              std::string::npos);
        client.send(sends).end_sending();
        CHECK(code.get_future().get() == expected);
        CHECK(client.read_all() == response);
    }
}

TEST_CASE("an upgrade that is not asked for or not granted fails with its reason") {
    Server server({}, [](Exchange& exchange) -> Task<void> {
        if (exchange.path() == "/none") co_return co_await exchange.respond(404);
        CHECK_FALSE(co_await accept_websocket(exchange, 1000));
    });
    RawClient client(server.port());
    client.send("GET / HTTP/1.1\r\n\r\n");
    CHECK(client.read_until("\r\n").starts_with("HTTP/1.1 400"));
    CHECK_THROWS_WITH_AS(run(connected(address(server, "/none"))), "the server answered 404",
                         Failure);
    server.stop(0s);
    CHECK_THROWS_AS(run(connected(address(server))), Failure);
}

TEST_CASE("stopping the server ends its WebSocket connections") {
    Server server({}, [](Exchange& exchange) -> Task<void> {
        const auto socket = co_await accept_websocket(exchange, 1000);
        co_await socket->read();
    });
    RawClient client(server.port());
    client.send(upgrade).read_until("\r\n\r\n");
    // The handler is still waiting in `read` when the stop begins, and 1ms is too short for it to
    // end in time. The client then sees the connection end without a close message.
    CHECK_FALSE(server.stop(1ms));
    CHECK(client.read_all() == "");
}

TEST_CASE("a wss address needs a certificate for its host") {
    const TestHome home;
    const auto certificate = home / "certificate.pem", key = home / "key.pem";
    // The certificate is signed with its own key and names only localhost. `SSL_CERT_FILE` makes
    // OpenSSL accept it as a root, so the host's name alone decides between the two attempts
    // below.
    const auto make = fmt::format(
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=test "
        "-addext subjectAltName=DNS:localhost -out {} -keyout {} 2>/dev/null",
        certificate.native(), key.native());
    REQUIRE(std::system(make.c_str()) == 0);
    ::setenv("SSL_CERT_FILE", certificate.c_str(), 1);

    const TlsGreeter greeter(certificate, key);
    run([](std::uint16_t port) -> Task<void> {
        const auto url = fmt::format("wss://localhost:{}/", port);
        const auto socket = co_await connect_websocket(url, {}, 1000);
        CHECK((co_await socket->read())->data == "hi");
    }(greeter.port()));
    CHECK_THROWS_AS(run(connected(fmt::format("wss://127.0.0.1:{}/", greeter.port()))), Failure);
}
