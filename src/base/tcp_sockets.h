#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>

namespace korvel {

// The address of a socket: an IPv4 address as a number (127.0.0.1 is 0x7f000001) and a port.
struct TcpEndpoint {
    std::uint32_t address;
    std::uint16_t port;
};

// A socket of this machine, as the system lists it.
struct TcpSocket {
    uid_t user;           // The user who runs the program that owns it.
    std::uint64_t inode;  // "socket:[123456]" in a process's list of open files.

    // Returns the socket that accepts connections to this port of 127.0.0.1.
    static std::optional<TcpSocket> listening_at(std::uint16_t port);
    // Returns the socket at the client's end of a connection.
    static std::optional<TcpSocket> connected(TcpEndpoint client, TcpEndpoint server);
};

}  // namespace korvel
