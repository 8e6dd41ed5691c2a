#pragma once

#include <string>

#include "base/failure.h"

namespace korvel {

// Returns the message that the user reads if `work` fails, or an empty text if it succeeds.
std::string failure_of(const auto& work) {
    try {
        work();
        return "";
    } catch (const Failure& failure) {
        return failure.message();
    }
}

}  // namespace korvel
