#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

#include "shell/event_loop.h"

namespace korvel::shell {

// Pages call without waiting for the answer and rely on it that their calls take effect one after
// the other: none begins before those in front of it are done. Yet only what needs the window's
// thread runs there; what waits for files, databases or programs runs on a thread of its own.
class CallOrder {
 public:
    // Must not throw.
    using Job = std::move_only_function<void()>;

    // The loop's thread is the window's.
    explicit CallOrder(EventLoop& loop) : loop_(loop) {}
    CallOrder(const CallOrder&) = delete;
    ~CallOrder();

    // Both are called on the window's thread.
    void on_window_thread(Job job) { add(Place::window_thread, std::move(job)); }
    void on_own_thread(Job job) { add(Place::own_thread, std::move(job)); }

 private:
    enum class Place { window_thread, own_thread };
    struct Call {
        Place place;
        Job job;
    };

    void add(Place place, Job job);
    void serve();

    EventLoop& loop_;

    std::mutex mutex_;  // Guards what follows.
    std::condition_variable changed_;
    std::deque<Call> calls_;   // The first one runs.
    bool call_ended_ = false;  // On the window's thread.
    bool closed_ = false;
    std::thread thread_;
};

}  // namespace korvel::shell
