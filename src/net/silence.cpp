#include "net/silence.h"

#include <linux/tcp.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "base/descriptor.h"

namespace korvel::silence {

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::seconds first_probe_after = 15s, next_probe_after = 5s;

union End {
    sockaddr any;
    sockaddr_in v4;
    sockaddr_in6 v6;
};

End end_of(int socket, decltype(getsockname) ask) {
    End end{.v6 = {}};
    socklen_t size = sizeof end;
    ask(socket, &end.any, &size);
    return end;
}

// Returns whether a new connection to the other end would start from another local address. That is
// so after a change of network, or when a VPN has started or ended.
bool local_address_changed(int socket) {
    auto own = end_of(socket, getsockname);
    const auto other = end_of(socket, getpeername);
    const Descriptor probe(::socket(other.any.sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (connect(probe.number(), &other.any, sizeof other) != 0) return true;
    const auto now = end_of(probe.number(), getsockname);
    // Make the ports equal, because only the addresses are to be compared. This also works for
    // IPv6, where the port is at the same offset.
    own.v4.sin_port = now.v4.sin_port;
    return std::memcmp(&own, &now, sizeof own) != 0;
}

bool has_keep_alive(int socket) {
    int limit = 0;
    socklen_t size = sizeof limit;
    getsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &limit, &size);
    return limit != 0;
}

}  // namespace

void enable_keep_alive(int socket) {
    const auto set = [&](int level, int option, int value) {
        setsockopt(socket, level, option, &value, sizeof value);
    };
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    set(IPPROTO_TCP, TCP_KEEPIDLE, first_probe_after.count());
    set(IPPROTO_TCP, TCP_KEEPINTVL, next_probe_after.count());
    // Also ends connections whose other end has read nothing for two minutes.
    set(IPPROTO_TCP, TCP_USER_TIMEOUT, 120'000);  // Milliseconds.
}

std::chrono::milliseconds length(int socket) {
    tcp_info info{};
    socklen_t size = sizeof info;
    if (!has_keep_alive(socket) || getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) != 0)
        return 0ms;

    constexpr auto established = 1;
    const bool other_end_is_full = info.tcpi_unacked == 0 && info.tcpi_notsent_bytes > 0;
    if (info.tcpi_state != established || other_end_is_full) return 0ms;
    return std::chrono::milliseconds(std::min(info.tcpi_last_ack_recv, info.tcpi_last_data_recv));
}

bool is_reusable(int socket) {
    if (!has_keep_alive(socket)) return true;
    if (length(socket) > first_probe_after + 2s) return false;
    return !local_address_changed(socket);
}

void break_off(int socket) {
    const sockaddr nowhere{.sa_family = AF_UNSPEC, .sa_data = {}};
    connect(socket, &nowhere, sizeof nowhere);
}

}  // namespace korvel::silence
