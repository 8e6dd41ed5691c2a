#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "net/runtime.h"

namespace korvel {

// Calls back at the time that was set last, for things that are no tasks. Used on its worker only.
class Alarm {
 public:
    Alarm(Worker& worker, std::function<void()> ring);
    Alarm(const Alarm&) = delete;
    // It doesn't ring any more.
    ~Alarm();

    void set(std::chrono::steady_clock::time_point time);

 private:
    struct State;
    std::shared_ptr<State> state_;
};

}  // namespace korvel
