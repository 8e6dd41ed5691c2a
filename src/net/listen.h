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
// Nobody can connect any more. The port itself stays ours: see held_ports.h.
void stop_listening(int listener);

// Hands over the socket of each connection until it is stopped. Nobody can connect then.
Task<void> accept_connections(int listener, std::function<void(int socket)> take);

// Others who work on this machine reach our ports on loopback too. Whether a connection comes from
// a program of this user's, or from outside to a port that is open to all.
Task<bool> may_connect(int connection);

}  // namespace korvel
