#include "net/listen.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <boost/asio/ip/tcp.hpp>

#include "base/failure.h"
#include "net/asio_wait.h"
#include "net/held_ports.h"
#include "net/runtime.h"

namespace korvel {

using namespace std::chrono_literals;
using boost::asio::ip::tcp;

int listening_socket(const std::string& address, std::uint16_t port) {
    release_held_port(port);
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (socket < 0) throw SystemFailure(errno);
    const auto set = [&](int level, int option) {
        const int on = 1;
        ::setsockopt(socket, level, option, &on, sizeof on);
    };
    // Without it the port can't be had again for a minute after a stop.
    set(SOL_SOCKET, SO_REUSEADDR);
    // Accepted sockets inherit these.
    set(IPPROTO_TCP, TCP_NODELAY);
    set(SOL_SOCKET, SO_KEEPALIVE);

    sockaddr_in place{.sin_family = AF_INET, .sin_port = htons(port)};
    if (::inet_pton(AF_INET, address.c_str(), &place.sin_addr) != 1)
        errno = EINVAL;
    else if (::bind(socket, reinterpret_cast<sockaddr*>(&place), sizeof place) == 0 &&
             ::listen(socket, 1024) == 0)
        return socket;
    const auto reason = errno;
    ::close(socket);
    throw SystemFailure(reason);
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
            // No descriptor or no memory is left: others may give some back.
            co_await sleep_for(20ms);
        }
    }
}

}  // namespace korvel
