#pragma once

#include <string>

#include "base/failure.h"

namespace korvel {

// What the user reads when this fails; empty when it succeeds.
std::string failure_of(const auto& work) {
    try {
        work();
        return "";
    } catch (const Failure& failure) {
        return failure.message();
    }
}

}  // namespace korvel
