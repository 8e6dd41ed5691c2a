/*
 * Carries WebSocket messages with Boost.Beast, over plain TCP or over TLS. An incoming request is
 * checked first, and only then is the TCP socket taken out of its HTTP connection. An outgoing
 * connection goes through name lookup, TCP connect, TLS if the address is wss, and the WebSocket
 * handshake. Either way, callers get a socket only after the handshake has succeeded.
 */
#include "net/websocket.h"

#include <sys/socket.h>

#include <boost/asio/buffer.hpp>
#include <boost/beast/websocket/ssl.hpp>
#include <boost/beast/websocket/stream.hpp>

#include "base/failure.h"
#include "base/url.h"
#include "net/asio_wait.h"
#include "net/http_connection.h"
#include "net/tls.h"

namespace korvel::http {

namespace asio = boost::asio;
namespace beast = boost::beast;
using namespace std::chrono_literals;
using boost::asio::ip::tcp;

namespace {

template <class Stream>
class Socket final : public WebSocket {
 public:
    Socket(Stream stream, std::size_t message_limit) : stream_(std::move(stream)) {
        stream_.read_message_max(message_limit);
        // Send each message as one frame.
        stream_.auto_fragment(false);
        // A client's data is masked in this buffer, so a large message goes out in pieces of at
        // most 16384 bytes, though still as one frame.
        stream_.write_buffer_bytes(16 << 10);
        // Limit only the opening and the closing handshake, since messages may be hours apart.
        stream_.set_option(beast::websocket::stream_base::timeout{
            .handshake_timeout = 10s,
            .idle_timeout = beast::websocket::stream_base::none(),
            .keep_alive_pings = false});
    }

    // `false` turns off compressed messages.
    using Messages = beast::websocket::stream<Stream, false>;

    Messages& stream() { return stream_; }

    // Beast appends to `message.data` while the coroutine waits. After an error, the part read so
    // far is dropped. An error other than the two below leaves the code as it is, which is 1006 at
    // first.
    Task<std::optional<Message>> read() override {
        Message message;
        auto buffer = asio::dynamic_buffer(message.data);
        const auto [error, size] = co_await asio_wait<std::size_t>(
            [&](auto done) { stream_.async_read(buffer, std::move(done)); });
        if (error) {
            if (error == beast::websocket::error::closed) close_code_ = stream_.reason().code;
            if (error == beast::websocket::error::message_too_big) close_code_ = 1009;
            co_return std::nullopt;
        }
        message.binary = stream_.got_binary();
        co_return message;
    }

    // `binary` is a setting of the stream that applies to the next message, so two writes must not
    // overlap. The buffer only refers to `data`, which the caller has to keep until the write is
    // done.
    Task<void> write(std::string_view data, bool binary) override {
        stream_.binary(binary);
        const auto [error, size] = co_await asio_wait<std::size_t>([&](auto done) {
            stream_.async_write(asio::buffer(data.data(), data.size()), std::move(done));
        });
        if (error) throw PeerGone("the WebSocket connection has ended: " + error.message());
    }

    // Sends the code, then reads until the other end's close message arrives, limited by the 10s
    // of the handshake timeout. If that fails, nothing is thrown and the code stays as it was.
    Task<void> close(std::uint16_t code) override {
        const auto error =
            co_await asio_wait([&](auto done) { stream_.async_close(code, std::move(done)); });
        if (!error) close_code_ = stream_.reason().code;
    }

    std::uint16_t close_code() const override { return close_code_; }

 private:
    Messages stream_;
    std::uint16_t close_code_ = 1006;
};

// Opens the socket here, not in Asio, so that child processes don't get the connection.
tcp::socket new_socket(Worker& worker, const tcp::endpoint& address) {
    const auto protocol = address.protocol();
    const int socket = ::socket(protocol.family(), SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (socket < 0) throw Failure(std::error_code(errno, std::system_category()).message());
    return tcp::socket(worker.io(), protocol, socket);
}

Task<tcp::socket> connect(std::string host, std::uint16_t port) {
    auto& worker = (co_await this_task()).worker;
    boost::system::error_code error;
    const auto addresses = co_await blocking([&] {
        tcp::resolver resolver(worker.io());
        return resolver.resolve(host, std::to_string(port), error);
    });
    for (const auto& address : addresses) {
        auto socket = new_socket(worker, address);
        error =
            co_await asio_wait([&](auto done) { socket.async_connect(address, std::move(done)); });
        if (error) continue;
        socket.set_option(tcp::no_delay(true), error);
        co_return socket;
    }
    throw Failure(error.message());
}

template <class Stream>
Task<std::unique_ptr<WebSocket>> agree(Stream stream, Url url, Headers headers,
                                       std::size_t message_limit) {
    auto socket = std::make_unique<Socket<Stream>>(std::move(stream), message_limit);
    // The lambda refers to `headers`, which live in this coroutine until the handshake is over.
    // `insert` keeps several headers of the same name.
    socket->stream().set_option(
        beast::websocket::stream_base::decorator([&](beast::websocket::request_type& request) {
            for (const auto& [name, value] : headers) request.insert(name, value);
        }));
    const auto host = url.port ? fmt::format("{}:{}", *url.host, *url.port) : *url.host;
    const auto target = url.query ? url.path + "?" + *url.query : url.path;
    beast::websocket::response_type response;
    const auto error = co_await asio_wait([&](auto done) {
        socket->stream().async_handshake(response, host, target, std::move(done));
    });
    if (error == beast::websocket::error::upgrade_declined) {
        throw Failure(fmt::format("the server answered {}", response.result_int()));
    }
    if (error) throw Failure(error.message());
    co_return socket;
}

}  // namespace

Task<std::unique_ptr<WebSocket>> accept_websocket(Exchange& exchange, std::size_t message_limit) {
    beast::http::request<beast::http::empty_body> request;
    request.method_string(exchange.method());
    request.target(exchange.target());
    for (const auto& [name, value] : exchange.headers()) request.insert(name, value);
    // Only a `Connection` has a socket to hand over. This check comes before the socket's release,
    // because the 400 is sent through the exchange.
    auto* connection = dynamic_cast<Connection*>(&exchange);
    if (!connection || !beast::websocket::is_upgrade(request)) {
        co_await exchange.respond(400);
        co_return nullptr;
    }
    auto socket =
        std::make_unique<Socket<tcp::socket>>(co_await connection->release_socket(), message_limit);
    const auto error = co_await asio_wait(
        [&](auto done) { socket->stream().async_accept(request, std::move(done)); });
    // The socket is already taken here, so a failed handshake also gives null, but without a 400
    // from the exchange.
    if (error) co_return nullptr;
    co_return socket;
}

Task<std::unique_ptr<WebSocket>> connect_websocket(std::string url, Headers headers,
                                                   std::size_t message_limit) {
    const auto parsed = Url::parse(url);
    const bool secured = parsed && parsed->scheme == "wss";
    if (!secured && (!parsed || parsed->scheme != "ws")) throw Failure("no WebSocket address");
    auto host = *parsed->host;
    // The lookup needs an IPv6 address without its brackets: "[::1]" has 5 characters, and the 3
    // from position 1 are "::1". `parsed` keeps the brackets for the Host header.
    if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
    auto socket = co_await connect(host, parsed->port.value_or(secured ? 443 : 80));
    if (!secured) {
        co_return co_await agree(std::move(socket), *parsed, std::move(headers), message_limit);
    }
    co_return co_await agree(co_await secure(std::move(socket), host), *parsed, std::move(headers),
                             message_limit);
}

}  // namespace korvel::http
