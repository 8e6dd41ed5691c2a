#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "net/runtime.h"

namespace korvel {

// Calls `ring` at the time that was last passed to `set`. Use an Alarm only on the thread of its
// worker.
class Alarm {
 public:
    Alarm(Worker& worker, std::function<void()> ring);
    Alarm(const Alarm&) = delete;
    // Cancels the alarm: `ring` isn't called afterwards.
    ~Alarm();

    void set(std::chrono::steady_clock::time_point time);

 private:
    struct State;
    std::shared_ptr<State> state_;
};

}  // namespace korvel
