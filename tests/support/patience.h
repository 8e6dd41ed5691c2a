#pragma once

#include <chrono>
#include <thread>

namespace korvel {

// How long a test waits for something that must happen. Only a failing test waits so long, even on
// a busy machine.
constexpr std::chrono::seconds patience{120};

// Waits until `look` returns true. Returns false if it never does.
bool eventually(const auto& look) {
    const auto end = std::chrono::steady_clock::now() + patience;
    while (!look()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

}  // namespace korvel
