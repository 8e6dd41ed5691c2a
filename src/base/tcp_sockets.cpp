#include "base/tcp_sockets.h"

#include <arpa/inet.h>

#include "base/files.h"
#include "base/text.h"

namespace korvel {

namespace {

enum class State { connected = 0x01, listening = 0x0A };

// A program that also speaks IPv6 has the same address at the end of a longer one.
std::optional<TcpSocket> find(State wanted, std::uint16_t port, const std::string& other_end) {
    const auto place = fmt::format("{:08X}:{:04X}", htonl(INADDR_LOOPBACK), port);
    // Who listens at all addresses is reached here too.
    const auto everywhere = fmt::format("{:08X}:{:04X}", INADDR_ANY, port);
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
                (std::string_view(local).ends_with(place) ||
                 (wanted == State::listening && std::string_view(local).ends_with(everywhere))) &&
                std::string_view(remote).ends_with(other_end)) {
                return socket;
            }
        }
    }
    return std::nullopt;
}

}  // namespace

std::optional<TcpSocket> TcpSocket::listening_at(std::uint16_t port) {
    return find(State::listening, port, "");
}

std::optional<TcpSocket> TcpSocket::connected(std::uint16_t port, std::uint16_t server_port) {
    return find(State::connected, port,
                fmt::format("{:08X}:{:04X}", htonl(INADDR_LOOPBACK), server_port));
}

}  // namespace korvel
