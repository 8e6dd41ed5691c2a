/*
 * Keeps a single queue for the jobs of both threads, whose first entry stays in place until its
 * job has ended. `add` starts the thread at the first job that needs it, and `serve` then takes
 * the jobs in turn, handing some to the window's thread and waiting for them.
 */
#include "shell/call_order.h"

#include <pthread.h>

namespace korvel::shell {

CallOrder::~CallOrder() {
    {
        const std::scoped_lock lock(mutex_);
        closed_ = true;
        changed_.notify_all();
    }
    if (thread_.joinable()) thread_.join();
}

void CallOrder::add(Place place, Job job) {
    {
        const std::scoped_lock lock(mutex_);
        if (place == Place::own_thread && !thread_.joinable()) {
            try {
                thread_ = std::thread([this] { serve(); });
            } catch (const std::system_error&) {
                // No thread is available, so run this job on the window's thread.
                place = Place::window_thread;
            }
        }
        // An empty queue means that no earlier job is unfinished, so only then may a window job
        // run directly.
        if (place == Place::own_thread || !calls_.empty()) {
            calls_.push_back({place, std::move(job)});
            return changed_.notify_all();
        }
    }
    job();
}

void CallOrder::serve() {
    pthread_setname_np(pthread_self(), "korvel-calls");
    std::unique_lock lock(mutex_);
    while (true) {
        changed_.wait(lock, [this] { return closed_ || !calls_.empty(); });
        if (closed_) return;
        auto& call = calls_.front();
        if (call.place == Place::own_thread) {
            // Unlocked, so that `add` doesn't block the window's thread meanwhile. `call` stays
            // valid, since appending to a deque moves no element.
            lock.unlock();
            call.job();
            lock.lock();
        } else {
            call_ended_ = false;
            loop_.post([&] {
                call.job();
                const std::scoped_lock lock(mutex_);
                call_ended_ = true;
                changed_.notify_all();
            });
            changed_.wait(lock, [this] { return closed_ || call_ended_; });
        }
        calls_.pop_front();
    }
}

}  // namespace korvel::shell
