#pragma once
// For src/net only.

#include <functional>
#include <string>

#include "base/descriptor.h"
#include "net/task.h"

namespace korvel {

// Creates a socket and binds it to the address; port 0 lets the system choose a port. Other sockets
// of this user can share the address, sockets of other users can't. Throws a Failure with the
// system's reason. Like all sockets here, it is closed in child processes, which would otherwise
// keep the port or the connection open.
Descriptor bound_socket(const std::string& address, std::uint16_t port);
// Like `bound_socket`, but also listens there. Throws if the port already has a listener.
int listening_socket(const std::string& address, std::uint16_t port);
std::uint16_t port_of(int socket);

// Passes the socket of each new connection to `take`. Closes `listener` when the task is stopped.
Task<void> accept_connections(int listener, std::function<void(int socket)> take);

// Returns whether an accepted connection may be served. On loopback, which every user of this
// machine can reach, only this user and root may connect. Other addresses are open to all.
Task<bool> may_be_served(int connection);

// Returns whether another user is at the other end of our connection on loopback. That can happen
// even while the right server listens, because another user's socket may be bound to the server's
// port without listening. If it connects to our socket while ours connects to the port, TCP makes
// one connection of the two attempts.
Task<bool> is_connected_to_other_user(int connection);

}  // namespace korvel
