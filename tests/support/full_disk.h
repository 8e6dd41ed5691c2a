#pragma once

#include <sys/resource.h>

#include <csignal>

namespace korvel {

// Simulates a full disk: while this object lives, this process can't let a file grow beyond `size`
// bytes.
class FullDisk {
 public:
    explicit FullDisk(rlim_t size) : handler_before_(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit limit{size, before_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    FullDisk(const FullDisk&) = delete;
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &before_);
        std::signal(SIGXFSZ, handler_before_);
    }

 private:
    void (*const handler_before_)(int);
    rlimit before_{};
};

}  // namespace korvel
