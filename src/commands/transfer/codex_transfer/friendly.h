#pragma once

#include <exception>

#include "base/failure.h"
#include "base/log.h"

namespace desktop_lib::commands::codex_transfer {

inline void log_failure(std::string_view stage, const std::exception& cause) {
    log_line("codex chat transfer failed at {}: {}", stage, cause.what());
}

// The technical cause goes to standard error, and the user gets this sentence.
[[noreturn]] inline void fail(std::string_view stage, const char* message,
                              const std::exception& cause) {
    log_failure(stage, cause);
    throw Failure(message);
}

// Does one step of a transfer, and tells the user that it has failed in a sentence of its own.
template <class Step>
auto friendly(std::string_view stage, const char* message, Step step) {
    try {
        return step();
    } catch (const std::exception& cause) {
        fail(stage, message, cause);
    }
}

}  // namespace desktop_lib::commands::codex_transfer
