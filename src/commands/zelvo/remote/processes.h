#pragma once

#include <sys/types.h>

#include <cstdint>

// What the system tells about the processes that we have started. Everything here blocks shortly
// and never fails.
namespace desktop_lib::commands::remote {

// Whether one of the group's processes takes connections at this port of 127.0.0.1. Somebody else
// may have taken the port before it could.
bool listens_at(pid_t group, std::uint16_t port);

// Whether a killed process is on its way out: until the last of its threads has ended, the system
// does not report its end.
bool is_ending(pid_t process);

// The processes that got "NAME=value" in their environment.
std::vector<pid_t> processes_with(std::string_view variable);

// The program and its arguments; nothing without such a process.
std::string command_line_of(pid_t process);

}  // namespace desktop_lib::commands::remote
