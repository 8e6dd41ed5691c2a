#include "base/tcp_sockets.h"

#include <arpa/inet.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/descriptor.h"
#include "base/files.h"
#include "base/text.h"

namespace korvel {

namespace {

// Asks the system for a single socket, because reading its list of all sockets takes milliseconds.
std::optional<TcpSocket> query_system(TcpEndpoint local, TcpEndpoint remote) {
    struct {
        nlmsghdr head;
        inet_diag_req_v2 wanted;
    } const question{
        .head = {.nlmsg_len = sizeof question,
                 .nlmsg_type = SOCK_DIAG_BY_FAMILY,
                 .nlmsg_flags = NLM_F_REQUEST},
        .wanted = {.sdiag_family = AF_INET,
                   .sdiag_protocol = IPPROTO_TCP,
                   .id = {.idiag_sport = htons(local.port),
                          .idiag_dport = htons(remote.port),
                          .idiag_src = {htonl(local.address)},
                          .idiag_dst = {htonl(remote.address)},
                          .idiag_cookie = {INET_DIAG_NOCOOKIE, INET_DIAG_NOCOOKIE}}},
    };
    struct {
        nlmsghdr head;
        inet_diag_msg found;
    } answer{};
    const Descriptor system(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
    if (::send(system.number(), &question, sizeof question, 0) < 0 ||
        ::recv(system.number(), &answer, sizeof answer, 0) < 0 ||
        answer.head.nlmsg_type != SOCK_DIAG_BY_FAMILY ||
        // Check the port: if there is no such connection, the system returns the socket that would
        // accept it.
        answer.found.id.idiag_dport != question.wanted.id.idiag_dport) {
        return std::nullopt;
    }
    return TcpSocket{answer.found.idiag_uid, answer.found.idiag_inode};
}

std::string in_list_notation(TcpEndpoint place) {
    return fmt::format("{:08X}:{:04X}", htonl(place.address), place.port);
}

// In /proc/net/tcp6, 24 more digits precede an IPv4 address and its port. Removes them, so that
// `entry` looks as in /proc/net/tcp.
std::string_view ipv4_part(std::string_view entry) {
    constexpr std::string_view mapped = "0000000000000000FFFF0000",
                               everywhere = "000000000000000000000000";
    const bool is_same =
        entry.starts_with(mapped) ||
        (entry.starts_with(everywhere) && entry.substr(everywhere.size()).starts_with("00000000:"));
    return is_same ? entry.substr(mapped.size()) : entry;
}

// Searches the system's list of sockets. For systems that don't support `query_system`.
std::optional<TcpSocket> find_in_list(TcpEndpoint local, TcpEndpoint remote) {
    const auto place = in_list_notation(local), other = in_list_notation(remote);
    // A socket that listens on all addresses also accepts connections to `local`.
    const auto everywhere = in_list_notation({INADDR_ANY, local.port});
    for (const auto* table : {"/proc/net/tcp", "/proc/net/tcp6"}) {
        std::string content;
        try {
            content = files::read(table);
        } catch (const SystemFailure&) {
            continue;  // Not every system has both lists.
        }
        for (const auto line : text::lines(content)) {
            char from[64], to[64];
            TcpSocket socket{};
            constexpr auto form = "%*s %63s %63s %*s %*s %*s %*s %u %*s %lu";
            if (std::sscanf(std::string(line).c_str(), form, from, to, &socket.user,
                            &socket.inode) == 4 &&
                (ipv4_part(from) == place || ipv4_part(from) == everywhere) &&
                ipv4_part(to) == other) {
                return socket;
            }
        }
    }
    return std::nullopt;
}

std::optional<TcpSocket> find(TcpEndpoint local, TcpEndpoint remote) {
    auto socket = query_system(local, remote);
    if (!socket) socket = find_in_list(local, remote);
    // Ignore closed sockets: they stay in the list for a while, without an inode.
    return socket && socket->inode != 0 ? socket : std::nullopt;
}

}  // namespace

std::optional<TcpSocket> TcpSocket::listening_at(std::uint16_t port) {
    return find({INADDR_LOOPBACK, port}, {INADDR_ANY, 0});
}

std::optional<TcpSocket> TcpSocket::connected(TcpEndpoint client, TcpEndpoint server) {
    return find(client, server);
}

}  // namespace korvel
