#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

#include "shell/event_loop.h"

namespace korvel::shell {

// Runs the jobs for the calls that the windows' web pages make to the program. Each job begins only
// when all earlier ones are done. Pages rely on that order, because they make further calls without
// waiting for an answer. Only jobs that need the window's thread run there. Jobs that use files,
// databases or other programs run on a separate thread.
class CallOrder {
 public:
    // A job must not throw.
    using Job = std::move_only_function<void()>;

    // `loop` must be the event loop of the window's thread.
    explicit CallOrder(EventLoop& loop) : loop_(loop) {}
    CallOrder(const CallOrder&) = delete;
    ~CallOrder();

    // Call both on the window's thread.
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

    std::mutex mutex_;  // Guards the members below.
    std::condition_variable changed_;
    std::deque<Call> calls_;   // The first one is running.
    bool call_ended_ = false;  // The call on the window's thread has ended.
    bool closed_ = false;
    std::thread thread_;
};

}  // namespace korvel::shell
