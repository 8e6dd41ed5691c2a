#include "net/listen.h"

#include <doctest/doctest.h>
#include <poll.h>

#include "base/failure.h"
#include "net/runtime.h"
#include "support/raw_client.h"

using namespace korvel;

TEST_CASE("a connection to another user who holds a port without listening is recognised" *
          doctest::skip(geteuid() != 0)) {
    const auto open = [] { return Descriptor(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0)); };
    const auto set = [](const Descriptor& socket, int level, int option, int value) {
        ::setsockopt(socket.number(), level, option, &value, sizeof value);
    };
    const auto call = [](int from, std::uint16_t port) {
        const sockaddr_in place{
            .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
        ::connect(from, reinterpret_cast<const sockaddr*>(&place), sizeof place);
    };

    Descriptor stranger;
    {
        const AsAnotherUser somebody;
        stranger = open();
    }
    set(stranger, SOL_SOCKET, SO_REUSEADDR, 1);
    const sockaddr_in any_port{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    ::bind(stranger.number(), reinterpret_cast<const sockaddr*>(&any_port), sizeof any_port);
    const auto port = port_of(stranger.number());
    CHECK_THROWS_AS(bound_socket("127.0.0.1", port), SystemFailure);

    // Let the two sockets connect to each other. The client's socket doesn't listen, so the system
    // refuses the stranger's attempt at once. IP_MINTTL makes the stranger's socket ignore that
    // refusal and keep trying until the client's socket connects, too.
    const auto client = bound_socket("127.0.0.1", 0);
    set(stranger, IPPROTO_IP, IP_MINTTL, 255);
    call(stranger.number(), port_of(client.number()));
    set(stranger, IPPROTO_IP, IP_MINTTL, 0);
    call(client.number(), port);
    pollfd connected{.fd = client.number(), .events = POLLOUT};
    ::poll(&connected, 1, -1);
    CHECK(Runtime::shared().run(is_connected_to_other_user(client.number())));
}
