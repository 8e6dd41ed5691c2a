/*
 * Wraps an Asio timer whose handler shares ownership of the state, so it can still run after the
 * Alarm is gone.
 */
#include "net/alarm.h"

#include <boost/asio/steady_timer.hpp>

namespace korvel {

struct Alarm::State {
    boost::asio::steady_timer timer;
    std::function<void()> ring;
    bool off = false;
};

Alarm::Alarm(Worker& worker, std::function<void()> ring)
    : state_(std::make_shared<State>(boost::asio::steady_timer(worker.io()), std::move(ring))) {}

Alarm::~Alarm() {
    // Cancelling can't recall a handler that is already queued with success; this flag silences
    // it.
    state_->off = true;
    state_->timer.cancel();
}

void Alarm::set(std::chrono::steady_clock::time_point time) {
    // Also cancels a pending wait, whose handler then gets an error and doesn't ring.
    state_->timer.expires_at(time);
    state_->timer.async_wait([state = state_](const boost::system::error_code& error) {
        if (!error && !state->off) state->ring();
    });
}

}  // namespace korvel
