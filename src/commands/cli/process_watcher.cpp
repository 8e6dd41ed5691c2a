#include "commands/cli/process_watcher.h"

#include <poll.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "base/processes.h"

namespace desktop_lib::commands::automation_process {

Watcher::Watcher(pid_t process)
    : process_(process), descriptor_(static_cast<int>(syscall(SYS_pidfd_open, process, 0))) {
    if (!descriptor_) throw SystemFailure(errno);
    execution_id_ = processes::execution_id_of(process);
}

Watcher::Event Watcher::wait(std::chrono::milliseconds limit) {
    pollfd ending{.fd = descriptor_.number(), .events = POLLIN};
    const int count = poll(&ending, 1, static_cast<int>(limit.count()));
    if (count < 0 && errno != EINTR) throw SystemFailure(errno);
    if (count > 0) return Event::ended;

    auto now = processes::execution_id_of(process_);
    if (!now || now == execution_id_) return Event::nothing;
    execution_id_ = std::move(now);
    return Event::new_program;
}

}  // namespace desktop_lib::commands::automation_process
