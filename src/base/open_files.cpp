/*
 * Sets the soft limit for open files to the hard limit and remembers the old value, which can then
 * be given to another process.
 */
#include "base/open_files.h"

#include <sys/resource.h>

#include <atomic>

namespace korvel::open_files {

namespace {
std::atomic<rlim_t> usual_limit = 0;  // The limit before we raised it, else 0.
}

void raise_limit() {
    rlimit limit{};
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur == limit.rlim_max) return;
    const auto usual = std::exchange(limit.rlim_cur, limit.rlim_max);
    if (setrlimit(RLIMIT_NOFILE, &limit) == 0) usual_limit = usual;
}

void lower_limit_again(pid_t process) {
    rlimit limit{};
    // Reading the process's own limits first keeps its hard limit unchanged when the soft one is
    // set.
    if (usual_limit == 0 || prlimit(process, RLIMIT_NOFILE, nullptr, &limit) != 0) return;
    limit.rlim_cur = usual_limit;
    prlimit(process, RLIMIT_NOFILE, &limit, nullptr);
}

}  // namespace korvel::open_files
