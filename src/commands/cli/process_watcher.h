#pragma once

#include <sys/types.h>

#include <chrono>

#include "base/descriptor.h"
#include "base/failure.h"

// Watches a process that isn't a child of this one.
namespace desktop_lib::commands::automation_process {

// Only for use by one thread.
class Watcher {
 public:
    // Throws a SystemFailure if the process can't be watched, for example because it has ended.
    explicit Watcher(pid_t process);

    enum class Event { nothing, new_program, ended };
    // Waits until the process ends, but not longer than `limit`. Returns `new_program` if the
    // process is still running, but has executed another program since the last call.
    Event wait(std::chrono::milliseconds limit);

 private:
    pid_t process_;
    Descriptor descriptor_;
    std::optional<std::string> execution_id_;
};

}  // namespace desktop_lib::commands::automation_process
