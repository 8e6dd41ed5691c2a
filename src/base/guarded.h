#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <utility>

#include "base/failure.h"

namespace korvel {

// A value that is protected by a lock. Callable from any thread.
//
// A function that uses the value may throw a Failure only if it has left the value unchanged. After
// any other exception, the value may be half-changed, so later callers get a Failure with
// `broken_message` instead.
template <class T>
class Guarded {
 public:
    static constexpr auto broken_text = "poisoned lock: another task failed inside";

    Guarded() = default;
    explicit Guarded(T value, std::string broken_message = broken_text)
        : value_(std::move(value)), broken_message_(std::move(broken_message)) {}

    // Calls `use` with the value while no other thread can access it.
    template <class F>
    decltype(auto) with(F&& use) {
        const std::scoped_lock lock(mutex_);
        if (broken_) throw Failure(broken_message_);
        return run(std::forward<F>(use));
    }

    // Like `with`, but doesn't throw if an earlier exception may have left the value half-changed.
    // For callers that can cope with such a value.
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
