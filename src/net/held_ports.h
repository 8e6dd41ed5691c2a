#pragma once

#include <cstdint>

namespace korvel {

// Keeps a port of this machine for a server that only begins later: other programs have its number
// in their files and would send there what is meant for us. Until then nobody is answered. False
// when somebody else has the port.
bool hold_port(std::uint16_t port);

// For the server itself, at the last moment.
void release_held_port(std::uint16_t port);

}  // namespace korvel
