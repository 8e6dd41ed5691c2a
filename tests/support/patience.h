#pragma once

#include <chrono>
#include <thread>

namespace korvel {

// For whatever has to come. Only a failure takes this long, however busy the machine is.
constexpr std::chrono::seconds patience{120};

// Waits until something is as it should be. False when it never is.
bool eventually(const auto& look) {
    const auto end = std::chrono::steady_clock::now() + patience;
    while (!look()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

}  // namespace korvel
