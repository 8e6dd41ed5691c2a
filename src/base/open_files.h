#pragma once

#include <sys/types.h>

// The limit for open files and connections of this process. The usual 1,024 exist for old programs;
// programs that serve many connections are expected to raise the limit for themselves.
namespace korvel::open_files {

// Raises the limit as far as the system allows.
void raise_limit();

// Restores the usual limit for a program that we have started, because it may be too old for a
// higher one. If `process` is 0, changes this process.
void lower_limit_again(pid_t process);

}  // namespace korvel::open_files
