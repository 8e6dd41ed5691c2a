#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

// Information about running processes. Nothing here throws: if a process has ended or belongs to
// another user, the result is empty.
namespace korvel::processes {

std::vector<pid_t> all();

std::filesystem::path program_of(pid_t process);
// Returns the name that the process gives itself, cut after 15 bytes.
std::string name_of(pid_t process);
std::optional<pid_t> parent_of(pid_t process);

// Return the arguments and the environment with which the process was started. The first argument
// is the name by which the program was called.
std::vector<std::string> command_line_of(pid_t process);
using Variables = std::map<std::string, std::string, std::less<>>;
Variables environment_of(pid_t process);

// Returns the files that the process has open. Sockets are called "socket:[inode]".
std::vector<std::filesystem::path> open_files_of(pid_t process);

// Returns a text that changes whenever the process executes a program, even the same one again.
// Returns nothing while the process is switching from one program to the next.
std::optional<std::string> execution_id_of(pid_t process);

// Returns whether a process of this process group listens on this port of 127.0.0.1. Returns false
// if another program has taken the port.
bool listens_at(pid_t group, std::uint16_t port);

// Returns whether the process has ended or is ending. This includes a killed process that the
// system still lists as running, because some of its threads haven't ended yet.
bool is_ending(pid_t process);

}  // namespace korvel::processes
