#pragma once

#include <sys/types.h>

// How many files and connections this process may have open at once. The usual limit of 1,024 is
// there for old programs; what serves many connections is meant to raise it for itself.
namespace korvel::open_files {

// To as many as the system allows.
void raise_limit();

// Gives a program that we have started the limit that was in force before, as it may be an old one.
// 0 is this process.
void lower_limit_again(pid_t process);

}  // namespace korvel::open_files
