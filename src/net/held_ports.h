#pragma once

#include <cstdint>
#include <filesystem>

// Other programs send requests to our servers' ports even while we don't listen, and another user
// of the computer who took such a port could answer them. So each port that a server has used stays
// ours until this program ends. While no server listens there, connections are refused.
namespace korvel {

// Reserves a port for a server that starts later, unless another program has it. Returns false if
// another user has the port.
bool hold_port(std::uint16_t port);

// Returns whether another user has the port. That user may have received what was sent there. This
// is possible even without listening: see `is_connected_to_other_user` in listen.h.
bool is_taken_by_other_user(std::uint16_t port);

// Starts a tiny process that keeps our ports even after this program has ended or crashed. The
// process runs until the file that this function creates in `folder` is deleted. Each call deletes
// the files of earlier calls, and so replaces the earlier process.
void back_up_held_ports(const std::filesystem::path& folder);

// For src/net only: reserves the port of a listening socket.
void hold_port_of(const std::string& address, int listener);

}  // namespace korvel
