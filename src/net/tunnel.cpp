/*
 * Joins a client that sent CONNECT to its server, which is reached through libcurl, through a
 * proxy that speaks TLS, or over a WebSocket. The way to the server has to stand before
 * `take_client` answers the request, so that a failed attempt leaves the request open for another
 * proxy. From then on, two copying directions run side by side, and the first end stops the rest.
 * Without a WebSocket, a watch on the server's socket also ends the tunnel when that falls silent.
 */
#include "net/tunnel.h"

#include <fcntl.h>
#include <unistd.h>

#include <boost/asio/read_until.hpp>
#include <boost/asio/write.hpp>

#include "base/url.h"
#include "net/asio_wait.h"
#include "net/carry.h"
#include "net/curl_loop.h"
#include "net/http_connection.h"
#include "net/silence.h"
#include "net/tls.h"

namespace korvel::http {

namespace asio = boost::asio;
using boost::asio::ip::tcp;
using namespace std::chrono_literals;

namespace {

// Connects through libcurl, because it supports every kind of proxy.
class Connecting final : public Wait, CurlTransfer {
 public:
    // The transfer starts here, not in `begin`, so this object must stay where it is until the
    // transfer is over or given back.
    Connecting(Worker& worker, const std::string& target, const ProxyChoice& proxy,
               std::chrono::milliseconds limit)
        : worker_(worker), loop_(CurlLoop::of(worker)), handle_(loop_.take_handle()) {
        const auto set = [this](CURLoption option, auto value) {
            curl_easy_setopt(handle_, option, value);
        };
        set(CURLOPT_URL, ("http://" + target).c_str());
        set(CURLOPT_CONNECT_ONLY, 1L);
        set(CURLOPT_PROXY, proxy.url.c_str());
        set(CURLOPT_NOPROXY, "");
        set(CURLOPT_HTTPPROXYTUNNEL, 1L);
        set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(limit.count()));
        set(CURLOPT_NOSIGNAL, 1L);
        set(CURLOPT_QUICK_EXIT, 1L);
        loop_.start(handle_, *this);
    }
    // Also runs when the task was stopped while the transfer was still going on.
    ~Connecting() { loop_.give_back(handle_, *this); }

    // Returns the connection, or nothing if it couldn't be made.
    std::optional<tcp::socket> await_resume() {
        check_stopped();
        return std::move(socket_);
    }
    // Posts instead of resuming at once, because resuming would unwind the task, and destroy this
    // object, while its caller is still in `stop`. Clearing `waits_` first keeps a later `go_on`
    // from resuming a second time.
    void cancel() override {
        if (std::exchange(waits_, false)) context_->worker.post([this] { resume(); });
    }

 private:
    // If the transfer has already ended, the task goes on without suspending. `waits_` is true
    // only while a call of `resume` is owed.
    bool begin() override { return waits_ = !ended_; }

    // Only stores the outcome; `go_on` resumes the task. Each early return leaves `socket_` empty,
    // which tells the awaiting task that there is no connection.
    void ended(CURLcode code) override {
        ended_ = true;
        curl_socket_t socket = CURL_SOCKET_BAD;
        if (code == CURLE_OK) curl_easy_getinfo(handle_, CURLINFO_ACTIVESOCKET, &socket);
        if (socket == CURL_SOCKET_BAD) return;
        // Keep a copy, because libcurl closes its own descriptor.
        const int kept = fcntl(socket, F_DUPFD_CLOEXEC, 0);
        if (kept < 0) return;
        sockaddr_storage address;
        socklen_t size = sizeof address;
        // Asio has to be told the protocol of a descriptor that it takes over, and the local
        // address shows which one libcurl used.
        getsockname(kept, reinterpret_cast<sockaddr*>(&address), &size);
        socket_.emplace(worker_.io(), address.ss_family == AF_INET6 ? tcp::v6() : tcp::v4(), kept);
    }
    void go_on() override {
        if (std::exchange(waits_, false)) resume();
    }
    bool has_response_head() const override { return false; }

    Worker& worker_;
    CurlLoop& loop_;
    CURL* handle_;
    std::optional<tcp::socket> socket_;
    bool ended_ = false, waits_ = false;
};

// Answers the client's CONNECT request, so that the client starts to speak to the server, and takes
// over the client's connection.
Task<tcp::socket> take_client(Exchange& exchange) {
    // This takes the connection away from the exchange, so call it only when no other proxy has to
    // be tried.
    auto client = co_await dynamic_cast<Connection&>(exchange).release_socket();
    constexpr std::string_view made = "HTTP/1.1 200 Connection established\r\n\r\n";
    co_await asio_wait<std::size_t>([&](auto done) {
        asio::async_write(client, asio::buffer(made.data(), made.size()), std::move(done));
    });
    co_return client;
}

// Waits until the connection is dead (silence.h).
Task<void> until_silent(int socket) {
    while (silence::length(socket) < silence::longest) co_await sleep_for(5s);
}

template <class Server>
Task<void> carry_until_silent(tcp::socket& client, Server& server) {
    // Index 0 means that the copying ended by itself, 1 that the server fell silent.
    // `lowest_layer` gives the TCP socket for both plain and TLS streams.
    const auto end = co_await first_of(carry_both_ways(client, server),
                                       until_silent(server.lowest_layer().native_handle()));
    // With a regular end, the client could take a cut-off answer for a complete one.
    if (end.index() == 1) silence::break_off(client.native_handle());
}

// Connects through a proxy that itself uses TLS. Doesn't use libcurl, which doesn't give its
// callers the encrypted stream.
Task<std::optional<TlsStream>> connect_by_secure_proxy(std::string target, std::string proxy,
                                                       std::chrono::milliseconds limit) {
    const auto address = Url::parse(proxy);
    if (!address || !address->host) co_return std::nullopt;
    const auto& host = *address->host;
    auto& worker = (co_await this_task()).worker;
    // Connects to the proxy itself, at port 443 if its URL names none.
    auto socket = co_await Connecting(
        worker, fmt::format("{}:{}", host, address->port.value_or(443)), {}, limit);
    if (!socket) co_return std::nullopt;
    std::optional<TlsStream> stream;
    try {
        stream = co_await secure(std::move(*socket), host);
    } catch (const Failure&) {
        co_return std::nullopt;
    }

    const auto request = fmt::format("CONNECT {0} HTTP/1.1\r\nHost: {0}\r\n\r\n", target);
    co_await asio_wait<std::size_t>(
        [&](auto done) { asio::async_write(*stream, asio::buffer(request), std::move(done)); });
    // Bytes that arrive together with the proxy's response would be lost here. There are none,
    // because in TLS, the server sends nothing before the client does.
    std::string head;
    // The head may have at most 16 KiB; a longer one ends the read with an error.
    const auto [error, size] = co_await asio_wait<std::size_t>([&](auto done) {
        asio::async_read_until(*stream, asio::dynamic_buffer(head, 16 << 10), "\r\n\r\n",
                               std::move(done));
    });
    // Keeps the text from the first blank on: "HTTP/1.1 200 OK" gives " 200 OK" and passes, " 407
    // ..." doesn't. Without a blank, `find` returns npos, which `min` turns into the size, so that
    // `substr` gives an empty text instead of throwing.
    const auto status = head.substr(std::min(head.find(' '), head.size()));
    if (error || !status.starts_with(" 2")) co_return std::nullopt;
    co_return stream;
}

Task<void> send_to(WebSocket& server, tcp::socket& client) {
    std::vector<char> buffer(64 << 10);
    while (true) {
        const auto [error, size] = co_await asio_wait<std::size_t>(
            [&](auto done) { client.async_read_some(asio::buffer(buffer), std::move(done)); });
        if (error) co_return;
        // The next read starts only after this write, so the buffer can be used again, and a slow
        // server slows the client down.
        co_await server.write({buffer.data(), size}, true);
    }
}

Task<void> receive_from(WebSocket& server, tcp::socket& client) {
    // Ends when `read` gives no message, or below when the client takes no more bytes.
    while (const auto message = co_await server.read()) {
        const auto [error, size] = co_await asio_wait<std::size_t>([&](auto done) {
            asio::async_write(client, asio::buffer(message->data), std::move(done));
        });
        if (error) co_return;
    }
}

}  // namespace

Task<bool> carry_tunnel(Exchange& exchange, ProxyChoice proxy,
                        std::chrono::milliseconds connect_timeout) {
    if (proxy.url.starts_with("https:")) {
        // The result is optional twice: the outer one is empty if the time ran out, the inner one
        // if the proxy couldn't be used. The limit in `Connecting` covers only the TCP connection,
        // whereas this one includes the TLS handshake and the proxy's answer.
        auto server =
            co_await within(connect_timeout,
                            connect_by_secure_proxy(exchange.target(), proxy.url, connect_timeout));
        if (!server || !*server) co_return false;
        auto client = co_await take_client(exchange);
        co_await carry_until_silent(client, **server);
        co_return true;
    }

    auto& worker = (co_await this_task()).worker;
    // Needs no `within`, because libcurl keeps the limit itself.
    auto server = co_await Connecting(worker, exchange.target(), proxy, connect_timeout);
    if (!server) co_return false;

    auto client = co_await take_client(exchange);
    co_await carry_until_silent(client, *server);
    co_return true;
}

Task<void> carry_tunnel(Exchange& exchange, WebSocket& server) {
    auto client = co_await take_client(exchange);
    try {
        // When one direction ends, the other is stopped before the WebSocket is closed, so nothing
        // else uses it by then.
        co_await first_of(send_to(server, client), receive_from(server, client));
        co_await server.close();
    } catch (const PeerGone&) {
        // One side has gone, so there is nothing left to copy.
    }
}

}  // namespace korvel::http
