#pragma once
// For src/net only.

#include <functional>
#include <string>

#include "base/descriptor.h"
#include "net/task.h"

namespace korvel {

// Both throw a Failure with the system's reason; port 0 lets the system choose one. Like all
// sockets here they are closed in child processes: a child would keep the port or the connection.
//
// A socket that has this address. Others of this user's may have it too, but nobody else's.
Descriptor bound_socket(const std::string& address, std::uint16_t port);
// The same that also takes connections there.
int listening_socket(const std::string& address, std::uint16_t port);
std::uint16_t port_of(int socket);

// Hands over the socket of each connection until it is stopped, and stops listening then.
Task<void> accept_connections(int listener, std::function<void(int socket)> take);

// Others who work on this machine reach our ports on loopback too. Whether a connection comes from
// a program of this user's, or from outside to a port that is open to all.
Task<bool> may_connect(int connection);

// Whether another user is at the other end of a connection that we have made on loopback. He can
// be, though the server that listens there is ours.
Task<bool> has_met_other_user(int connection);

}  // namespace korvel
