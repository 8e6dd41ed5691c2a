#include "net/listen.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <atomic>
#include <boost/asio/ip/tcp.hpp>

#include "base/failure.h"
#include "base/log.h"
#include "base/tcp_sockets.h"
#include "net/asio_wait.h"
#include "net/runtime.h"

namespace korvel {

using namespace std::chrono_literals;
using boost::asio::ip::tcp;

Descriptor bound_socket(const std::string& address, std::uint16_t port) {
    Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    const auto set = [&](int level, int option) {
        const int on = 1;
        ::setsockopt(socket.number(), level, option, &on, sizeof on);
    };
    // Use SO_REUSEPORT, because one of our own sockets may already hold the port (held_ports.h).
    // Don't use SO_REUSEADDR: it would let another user's socket take the same port, and get
    // connections that are meant for us (see `is_connected_to_other_user`).
    set(SOL_SOCKET, SO_REUSEPORT);
    // The sockets of accepted connections inherit these two options.
    set(IPPROTO_TCP, TCP_NODELAY);
    set(SOL_SOCKET, SO_KEEPALIVE);

    sockaddr_in place{.sin_family = AF_INET, .sin_port = htons(port)};
    if (::inet_pton(AF_INET, address.c_str(), &place.sin_addr) != 1) throw SystemFailure(EINVAL);
    if (::bind(socket.number(), reinterpret_cast<sockaddr*>(&place), sizeof place) != 0) {
        throw SystemFailure(errno);
    }
    return socket;
}

int listening_socket(const std::string& address, std::uint16_t port) {
    // Refuse a port that already has a listener. The system lets programs of one user share it, but
    // each of them would get only some of the connections.
    if (port != 0 && TcpSocket::listening_at(port)) throw SystemFailure(EADDRINUSE);
    auto socket = bound_socket(address, port);
    if (::listen(socket.number(), 1024) != 0) throw SystemFailure(errno);
    return socket.release();
}

std::uint16_t port_of(int socket) {
    sockaddr_in place{};
    socklen_t size = sizeof place;
    ::getsockname(socket, reinterpret_cast<sockaddr*>(&place), &size);
    return ntohs(place.sin_port);
}

Task<void> accept_connections(int listener, std::function<void(int socket)> take) {
    tcp::acceptor owner((co_await this_task()).worker.io(), tcp::v4(), listener);
    while (true) {
        const int socket = ::accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
        if (socket >= 0) {
            take(socket);
        } else if (errno == EAGAIN) {
            co_await asio_wait(
                [&](auto done) { owner.async_wait(tcp::acceptor::wait_read, std::move(done)); });
        } else if (errno != ECONNABORTED && errno != EINTR) {
            // File descriptors or memory have run out. Wait until some are free.
            co_await sleep_for(20ms);
        }
    }
}

namespace {

std::optional<TcpEndpoint> endpoint_of(int socket, decltype(::getsockname) end) {
    sockaddr_in place{};
    socklen_t size = sizeof place;
    if (end(socket, reinterpret_cast<sockaddr*>(&place), &size) != 0) return std::nullopt;
    return TcpEndpoint{ntohl(place.sin_addr.s_addr), ntohs(place.sin_port)};
}

}  // namespace

Task<bool> may_be_served(int connection) {
    const auto server = endpoint_of(connection, ::getsockname);
    const auto client = endpoint_of(connection, ::getpeername);
    if (!server || !client) co_return false;
    if (server->address != INADDR_LOOPBACK) co_return true;
    const auto socket = co_await blocking([&] { return TcpSocket::connected(*client, *server); });
    if (!socket) co_return false;
    // Also accept connections of root. Codex in a container often runs as root, and root can act as
    // any user anyway.
    if (socket->user == geteuid() || socket->user == 0) co_return true;
    static std::atomic<bool> told = false;
    if (!told.exchange(true)) {
        log_line(
            "[listen] refused a connection of user {}. If it is a local proxy, who uses it needs "
            "NO_PROXY=127.0.0.1,localhost",
            socket->user);
    }
    co_return false;
}

Task<bool> is_connected_to_other_user(int connection) {
    const auto client = endpoint_of(connection, ::getsockname);
    const auto server = endpoint_of(connection, ::getpeername);
    if (!server || !client) co_return false;
    // Finds no socket if the server hasn't accepted the connection yet, because that end of the
    // connection has no owner until then. So an empty result doesn't mean another user.
    const auto socket = co_await blocking([&] { return TcpSocket::connected(*server, *client); });
    co_return socket && socket->user != geteuid();
}

}  // namespace korvel
