#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

// What the system tells about the programs that run. Nothing here fails: of a process that has
// ended or is another user's there is nothing to tell.
namespace korvel::processes {

std::vector<pid_t> all();

std::filesystem::path program_of(pid_t process);
// What it calls itself, cut after 15 bytes.
std::string name_of(pid_t process);
std::optional<pid_t> parent_of(pid_t process);

// What it was started with. The command line begins with the name by which it was called.
std::vector<std::string> command_line_of(pid_t process);
using Variables = std::map<std::string, std::string, std::less<>>;
Variables environment_of(pid_t process);

// The files that it has open. Sockets are called "socket:[inode]".
std::vector<std::filesystem::path> open_files_of(pid_t process);

// Differs for every program that a process becomes, also for the same one again. Nothing while it
// changes from one to the next.
std::optional<std::string> run_of(pid_t process);

// Whether one of the group's processes takes connections at this port of 127.0.0.1. Somebody else
// may have taken the port before it could.
bool listens_at(pid_t group, std::uint16_t port);

// Whether a killed process is on its way out: until the last of its threads has ended, the system
// does not report its end.
bool is_ending(pid_t process);

}  // namespace korvel::processes
