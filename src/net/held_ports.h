#pragma once

#include <cstdint>
#include <filesystem>

// Other programs have the numbers of our servers' ports, and go on sending there whether or not we
// listen: whoever else took one would answer in our place. So each port that a server has had stays
// ours until the program ends. Where none listens, nobody is answered.
namespace korvel {

// Keeps a port for a server that only begins later. False when somebody else has it.
bool hold_port(std::uint16_t port);

// Whether another user can have got what was sent there. He needn't listen for that.
bool is_taken_by_other_user(std::uint16_t port);

// Has them held after our end too, whatever it may be: by a tiny process that ends when its file in
// this folder is deleted. The next call does that, also in the next run, and starts another one.
void back_up_held_ports(const std::filesystem::path& folder);

// For src/net: the port of a socket that listens.
void keep_port_of(const std::string& address, int listener);

}  // namespace korvel
