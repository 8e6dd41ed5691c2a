#include "base/tcp_sockets.h"

#include <arpa/inet.h>

#include "base/files.h"
#include "base/text.h"

namespace korvel {

namespace {

enum class State { connected = 0x01, listening = 0x0A };

std::string written(TcpPlace place) {
    return fmt::format("{:08X}:{:04X}", htonl(place.address), place.port);
}

// A program that also speaks IPv6 has the same address at the end of a longer one.
std::string_view without_ipv6(std::string_view written) {
    constexpr std::string_view mapped = "0000000000000000FFFF0000",
                               everywhere = "000000000000000000000000";
    const bool is_same =
        written.starts_with(mapped) || (written.starts_with(everywhere) &&
                                        written.substr(everywhere.size()).starts_with("00000000:"));
    return is_same ? written.substr(mapped.size()) : written;
}

std::optional<TcpSocket> find(
    State wanted,
    const std::function<bool(std::string_view local, std::string_view remote)>& fits) {
    for (const auto* table : {"/proc/net/tcp", "/proc/net/tcp6"}) {
        std::string content;
        try {
            content = files::read(table);
        } catch (const SystemFailure&) {
            continue;  // Not every system speaks both.
        }
        for (const auto line : text::lines(content)) {
            char local[64], remote[64];
            unsigned state = 0;
            TcpSocket socket{};
            constexpr auto form = "%*s %63s %63s %x %*s %*s %*s %u %*s %lu";
            if (std::sscanf(std::string(line).c_str(), form, local, remote, &state, &socket.user,
                            &socket.inode) == 5 &&
                state == static_cast<unsigned>(wanted) &&
                fits(without_ipv6(local), without_ipv6(remote))) {
                return socket;
            }
        }
    }
    return std::nullopt;
}

}  // namespace

std::optional<TcpSocket> TcpSocket::listening_at(std::uint16_t port) {
    // Who listens at all addresses is reached there too.
    return find(State::listening, [place = written({INADDR_LOOPBACK, port}),
                                   everywhere = written({INADDR_ANY, port})](auto local, auto) {
        return local == place || local == everywhere;
    });
}

std::optional<TcpSocket> TcpSocket::connected(TcpPlace client, TcpPlace server) {
    return find(State::connected,
                [own = written(client), other = written(server)](auto local, auto remote) {
                    return local == own && remote == other;
                });
}

}  // namespace korvel
