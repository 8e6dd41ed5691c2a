#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>

namespace korvel {

// A socket of this machine that is reached at 127.0.0.1, as the system lists it.
struct TcpSocket {
    uid_t user;           // whose program has it
    std::uint64_t inode;  // "socket:[123456]" in a process's list of open files

    // The one that takes connections at the port.
    static std::optional<TcpSocket> listening_at(std::uint16_t port);
    // The client's end of a connection between two ports.
    static std::optional<TcpSocket> connected(std::uint16_t port, std::uint16_t server_port);
};

}  // namespace korvel
