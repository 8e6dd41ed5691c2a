#pragma once
// Only for .cpp files in src/net: the rest of the program doesn't use Asio.

#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/cancellation_signal.hpp>
#include <boost/system/error_code.hpp>

#include "net/task.h"

namespace korvel {

namespace task_detail {

template <class Start, class... Results>
class AsioWait : public Wait {
 public:
    explicit AsioWait(Start start) : start_(std::move(start)) {}

    auto await_resume() {
        check_stopped();
        if constexpr (sizeof...(Results) == 0) {
            return std::get<0>(outcome_);
        } else {
            return std::move(outcome_);
        }
    }
    void cancel() override { stop_.emit(boost::asio::cancellation_type::all); }

 private:
    bool begin() override {
        start_(boost::asio::bind_cancellation_slot(
            stop_.slot(), [this](boost::system::error_code error, Results... results) {
                outcome_ = {error, std::move(results)...};
                resume();
            }));
        return true;
    }

    Start start_;
    boost::asio::cancellation_signal stop_;
    std::tuple<boost::system::error_code, Results...> outcome_;
};

}  // namespace task_detail

// Waits for an Asio operation, which runs on the thread of the calling task. Returns the
// operation's error code and its other results:
//
//     const auto [error, size] = co_await asio_wait<std::size_t>(
//         [&](auto done) { socket.async_read_some(buffer, std::move(done)); });
//
// Stopping the task cancels only this operation, not others on the same socket.
template <class... Results, class Start>
auto asio_wait(Start start) {
    return task_detail::AsioWait<Start, Results...>(std::move(start));
}

}  // namespace korvel
