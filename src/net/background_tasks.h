#pragma once

#include <vector>

#include "base/guarded.h"
#include "net/runtime.h"

namespace korvel {

// Owns tasks that nobody waits for. The destructor stops them and waits for their end. Callable
// from any thread.
class BackgroundTasks {
 public:
    BackgroundTasks() = default;
    BackgroundTasks(const BackgroundTasks&) = delete;
    ~BackgroundTasks();

    // Does nothing once `stop` has been called.
    void start(Task<void> task);
    // Like `start`, for work that uses files, databases or programs.
    void start_blocking(Job work);

    // Stops all tasks and waits until they have ended, at most for `limit`. Returns false if some
    // are still running; those may go on until the process ends.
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
