#pragma once

#include <sys/types.h>

#include <chrono>

#include "base/descriptor.h"
#include "base/failure.h"

// Watches a process that somebody else has started.
namespace desktop_lib::commands::automation_process {

// Used by one thread.
class Watcher {
 public:
    // Fails with the system's reason, also when there is no such process.
    explicit Watcher(pid_t process);

    enum class Event { nothing, new_program, ended };
    // What has happened since the last call, at the latest after so long. Of a process that became
    // several programs meanwhile, once.
    Event wait(std::chrono::milliseconds limit);

 private:
    pid_t process_;
    Descriptor descriptor_;
    std::optional<std::string> run_;
};

}  // namespace desktop_lib::commands::automation_process
