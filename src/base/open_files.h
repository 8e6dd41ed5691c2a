#pragma once

#include <sys/types.h>

// The limit for open files and connections of this process. It is usually 1,024, because old
// programs that call `select` can't handle more. Programs that serve many connections are expected
// to raise it for themselves.
namespace korvel::open_files {

// Raises the limit as far as the system allows.
void raise_limit();

// Restores the usual limit for a program that we have started, because old programs may fail with a
// higher one. If `process` is 0, changes this process.
void lower_limit_again(pid_t process);

}  // namespace korvel::open_files
