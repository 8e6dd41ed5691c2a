#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>

namespace korvel {

// Where a socket stands: an IPv4 address as a number, 127.0.0.1 being 0x7f000001, and a port.
struct TcpPlace {
    std::uint32_t address;
    std::uint16_t port;
};

// A socket of this machine, as the system lists it.
struct TcpSocket {
    uid_t user;           // whose program has it
    std::uint64_t inode;  // "socket:[123456]" in a process's list of open files

    // The one that takes connections to 127.0.0.1 at the port.
    static std::optional<TcpSocket> listening_at(std::uint16_t port);
    // The client's end of a connection.
    static std::optional<TcpSocket> connected(TcpPlace client, TcpPlace server);
};

}  // namespace korvel
