#pragma once

#include <vector>

#include "base/guarded.h"
#include "net/runtime.h"

namespace korvel {

// Owns tasks that nobody waits for, and ends them with itself. Callable from any thread.
class BackgroundTasks {
 public:
    BackgroundTasks() = default;
    BackgroundTasks(const BackgroundTasks&) = delete;
    ~BackgroundTasks();

    // Does nothing once `stop` has been called.
    void start(Task<void> task);
    // The same for work that uses files, databases or programs.
    void start_blocking(Job work);

    // Asks all of them to end and waits for that, at most so long. False when some still run: those
    // may go on until the process ends.
    bool stop(std::chrono::milliseconds limit);

 private:
    struct State {
        std::vector<Running> running;
        bool stopped = false;
    };
    std::vector<Running> close();

    Guarded<State> state_;
};

}  // namespace korvel
