#include "commands/cli/process_watcher.h"

#include <elf.h>
#include <poll.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstring>
#include <fstream>

namespace desktop_lib::commands::automation_process {

Watcher::Watcher(pid_t process)
    : process_(process), descriptor_(static_cast<int>(syscall(SYS_pidfd_open, process, 0))) {
    if (!descriptor_) throw SystemFailure(errno);
    program_ = program();
}

// The system gives every program random bytes, at an address that is random too.
std::optional<std::string> Watcher::program() const {
    std::ifstream file(fmt::format("/proc/{}/auxv", process_), std::ios::binary);
    for (Elf64_auxv_t entry; file.read(reinterpret_cast<char*>(&entry), sizeof entry);) {
        if (entry.a_type == AT_RANDOM) return fmt::format("{:x}", entry.a_un.a_val);
    }
    return std::nullopt;
}

Watcher::Event Watcher::wait(std::chrono::milliseconds limit) {
    pollfd ending{.fd = descriptor_.number(), .events = POLLIN};
    const int count = poll(&ending, 1, static_cast<int>(limit.count()));
    if (count < 0 && errno != EINTR) throw SystemFailure(errno);
    if (count > 0) return Event::ended;

    auto now = program();
    if (!now || now == program_) return Event::nothing;
    program_ = std::move(now);
    return Event::new_program;
}

}  // namespace desktop_lib::commands::automation_process
