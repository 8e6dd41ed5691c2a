#pragma once

#include <chrono>

// Finds connections that have died without an error, as happens when the machine has slept or
// changed its network. Connections to programs on this machine can't die like that, so they may be
// silent as long as they like.
namespace korvel::silence {

// Turns on TCP keep-alive for a new socket, so that the other end has to confirm regularly that it
// is there. `length` and `is_reusable` treat all other sockets as alive.
void enable_keep_alive(int socket);

// Returns how long nothing has arrived from the other end, not even a TCP acknowledgement. Returns
// 0 if the other end's buffer is full, because a busy server that reads nothing for a while isn't
// dead.
std::chrono::milliseconds length(int socket);
// A connection that has been silent for longer than this is treated as dead.
inline constexpr std::chrono::seconds longest{25};

// Returns whether a connection that was kept open can carry another request. That is so if the
// other end isn't silent, and a new connection would start from the same local address.
bool is_reusable(int socket);

// Breaks the connection, so that the other end gets an error instead of a regular end.
void break_off(int socket);

}  // namespace korvel::silence
