#pragma once

#include <chrono>

// After the machine has slept or changed its network, old connections lead nowhere, and nobody says
// so. A program on this machine may be silent for as long as it likes.
namespace korvel::silence {

// For a new socket: the other end has to confirm from time to time what it gets, and that it is
// there.
void notice(int socket);

// How long nothing has come from the other end, not even a confirmation that was due. None while it
// is there and only reads nothing: a busy server gets its time.
std::chrono::milliseconds length(int socket);
// Above this nobody is there.
inline constexpr std::chrono::seconds longest{25};

// The connection may serve another request: it isn't silent, and a new one would take the same way.
bool may_go_on(int socket);

// Whoever reads from it gets an error, not its end.
void break_off(int socket);

}  // namespace korvel::silence
