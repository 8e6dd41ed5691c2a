#pragma once

#include <cstdint>
#include <filesystem>

// Other programs have the numbers of our servers' ports, and go on sending there whether or not we
// listen: whoever else took one would answer in our place. So each port that a server has had stays
// ours until the program ends. Where none listens, nobody is answered.
namespace korvel {

// Keeps a port for a server that only begins later. False when somebody else has it.
bool hold_port(std::uint16_t port);

// For the end of the program: stops listening, and leaves all ports to a tiny process that keeps
// them until this file is deleted. The next start can have them meanwhile, other users can't.
void leave_held_ports(const std::filesystem::path& file);

// For src/net: the port of a socket that listens.
void keep_port_of(int listener);

}  // namespace korvel
