/*
 * Keeps handles to running tasks in a guarded list until they end or the owner stops them. Once
 * closed, it accepts no new tasks.
 */
#include "net/background_tasks.h"

namespace korvel {

BackgroundTasks::~BackgroundTasks() {
    // `close` returns handles to the running tasks. Destroying the handles waits until the tasks
    // have ended.
    close();
}

void BackgroundTasks::start(Task<void> task) {
    state_.with([&](State& state) {
        if (state.stopped) return;
        std::erase_if(state.running, [](const Running& task) { return task.ended(); });
        state.running.push_back(Runtime::shared().start(std::move(task)));
    });
}

void BackgroundTasks::start_blocking(Job work) {
    // The work is a parameter, not a capture, because the coroutine outlives this temporary
    // lambda.
    start([](Job work) -> Task<void> { co_await blocking(std::move(work)); }(std::move(work)));
}

std::vector<Running> BackgroundTasks::close() {
    auto running = state_.with([](State& state) {
        state.stopped = true;
        return std::exchange(state.running, {});
    });
    for (auto& task : running) task.stop();
    return running;
}

bool BackgroundTasks::stop(std::chrono::milliseconds limit) {
    const auto end = std::chrono::steady_clock::now() + limit;
    bool all_ended = true;
    for (auto& task : close()) {
        // All tasks share one deadline: with a limit of 500 ms, if the first takes 300, the next
        // gets 200. Rounding up keeps a remaining 0.4 ms from becoming no wait.
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        if (task.wait(std::max(left, std::chrono::milliseconds(0)))) continue;
        // Without this, destroying the handle would wait for the task beyond the limit.
        task.detach();
        all_ended = false;
    }
    return all_ended;
}

}  // namespace korvel
