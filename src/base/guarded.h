#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <utility>

#include "base/failure.h"

namespace korvel {

// A value that is protected by a lock. Callable from any thread.
//
// After a Failure, the value stays usable, because a function that throws one has left it as it
// was. Any other exception may have interrupted a change. The value then counts as broken, and
// later callers get a Failure with the owner's message instead of a half-changed value.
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

    // Like `with`, but also accepts a broken value. For owners that can cope with a half-changed
    // value.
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
