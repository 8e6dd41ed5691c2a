#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <utility>

#include "base/failure.h"

namespace korvel {

// A value behind a lock. Callable from any thread.
//
// A Failure leaves the value usable: whoever throws one has left it as it was. Any other exception
// may have stopped in the middle of a change, so the value counts as broken from then on, and later
// callers get the owner's sentence instead of half-changed state.
template <class T>
class Guarded {
 public:
    static constexpr auto broken_text = "poisoned lock: another task failed inside";

    Guarded() = default;
    explicit Guarded(T value, std::string broken_message = broken_text)
        : value_(std::move(value)), broken_message_(std::move(broken_message)) {}

    // Runs `use` on the value while nobody else can reach it.
    template <class F>
    decltype(auto) with(F&& use) {
        const std::scoped_lock lock(mutex_);
        if (broken_) throw Failure(broken_message_);
        return run(std::forward<F>(use));
    }

    // The same for owners that go on with whatever a failed task has left.
    template <class F>
    decltype(auto) with_even_broken(F&& use) {
        const std::scoped_lock lock(mutex_);
        return run(std::forward<F>(use));
    }

    T copy() {
        return with([](const T& value) { return value; });
    }

 private:
    template <class F>
    decltype(auto) run(F&& use) {
        try {
            return std::invoke(std::forward<F>(use), value_);
        } catch (const Failure&) {
            throw;
        } catch (...) {
            broken_ = true;
            throw;
        }
    }

    std::mutex mutex_;
    T value_{};
    bool broken_ = false;
    std::string broken_message_ = broken_text;
};

}  // namespace korvel
