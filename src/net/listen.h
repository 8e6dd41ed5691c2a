#pragma once
// For src/net only.

#include <functional>
#include <string>

#include "net/task.h"

namespace korvel {

// A socket that takes connections at this address; port 0 lets the system choose one. Throws a
// Failure with the system's reason. Like all sockets here it is closed in child processes: a child
// would keep the port or the connection.
int listening_socket(const std::string& address, std::uint16_t port);
std::uint16_t port_of(int socket);

// Hands over the socket of each connection until it is stopped, and closes the port then.
Task<void> accept_connections(int listener, std::function<void(int socket)> take);

}  // namespace korvel
