#pragma once

#include <chrono>

// Finds dead connections: after the machine has slept or changed its network, no error reports
// them. Connections to programs on this machine are exempt, and may be silent as long as they like.
namespace korvel::silence {

// Turns on TCP keep-alive for a new socket, so that the other end has to confirm regularly that it
// is there. `length` and `is_reusable` treat all other sockets as alive.
void enable_keep_alive(int socket);

// Returns how long nothing has arrived from the other end, not even a TCP acknowledgement. Returns
// 0 while the other end is there but reads nothing: a busy server gets its time.
std::chrono::milliseconds length(int socket);
// After a longer silence, the connection counts as dead.
inline constexpr std::chrono::seconds longest{25};

// Returns whether a kept connection can be used for another request: the other end isn't silent,
// and a new connection would start from the same local address.
bool is_reusable(int socket);

// Breaks the connection, so that reading fails instead of reporting a regular end.
void break_off(int socket);

}  // namespace korvel::silence
