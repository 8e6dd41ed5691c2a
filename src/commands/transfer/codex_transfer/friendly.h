#pragma once

#include <exception>

#include "base/failure.h"
#include "base/log.h"

namespace desktop_lib::commands::codex_transfer {

inline void log_failure(std::string_view stage, const std::exception& cause) {
    log_line("codex chat transfer failed at {}: {}", stage, cause.what());
}

// Throws a Failure with `message`, a sentence for the user. The log gets the technical `cause`, and
// `stage`, the name of the step that failed.
[[noreturn]] inline void fail(std::string_view stage, const char* message,
                              const std::exception& cause) {
    log_failure(stage, cause);
    throw Failure(message);
}

// Runs one step of a transfer. If it fails, the user gets `message` instead of the technical cause.
template <class Step>
auto friendly(std::string_view stage, const char* message, Step step) {
    try {
        return step();
    } catch (const std::exception& cause) {
        fail(stage, message, cause);
    }
}

}  // namespace desktop_lib::commands::codex_transfer
