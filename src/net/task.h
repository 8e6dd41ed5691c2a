#pragma once

#include <chrono>
#include <coroutine>
#include <exception>
#include <memory>
#include <optional>
#include <utility>
#include <variant>

namespace korvel {

class Worker;

// Thrown by the `co_await` at which a stopped task waits, and by every later one, so that the task
// unwinds and its destructors clean up. Not a std::exception, so that no handler for failures
// catches it.
struct Cancelled {};

// An operation that a task waits for. Used only on the task's worker thread.
class Waiting {
 public:
    // Asks the operation to end early. The task then resumes as if the operation had completed.
    virtual void cancel() = 0;

 protected:
    ~Waiting() = default;
};

// What all coroutines of one running task share. A task never leaves its worker thread, so nothing
// in here needs a lock.
class TaskContext {
 public:
    explicit TaskContext(Worker& on) : worker(on) {}
    TaskContext(const TaskContext&) = delete;

    // Call it on the task's worker only. Other threads use Running::stop.
    void stop() {
        stopping = true;
        if (waiting) waiting->cancel();
    }

    Worker& worker;
    bool stopping = false;
    Waiting* waiting = nullptr;
};

template <class T = void>
class Task;

namespace task_detail {

struct PromiseBase {
    struct Finished {
        bool await_ready() noexcept { return false; }
        template <class Promise>
        std::coroutine_handle<> await_suspend(std::coroutine_handle<Promise> finished) noexcept {
            return finished.promise().continuation;
        }
        void await_resume() noexcept {}
    };

    std::suspend_always initial_suspend() noexcept { return {}; }
    Finished final_suspend() noexcept { return {}; }
    void unhandled_exception() noexcept { failure = std::current_exception(); }

    TaskContext* context = nullptr;
    std::coroutine_handle<> continuation = std::noop_coroutine();
    std::exception_ptr failure;
};

template <class T>
struct Promise : PromiseBase {
    Task<T> get_return_object();
    template <class U = T>
    void return_value(U&& value) {
        result.emplace(std::forward<U>(value));
    }
    T take() {
        if (failure) std::rethrow_exception(failure);
        return std::move(*result);
    }
    std::optional<T> result;
};

template <>
struct Promise<void> : PromiseBase {
    Task<void> get_return_object();
    void return_void() noexcept {}
    void take() {
        if (failure) std::rethrow_exception(failure);
    }
};

}  // namespace task_detail

// A coroutine that may wait: for the network, for time, for blocking work, for other tasks. It
// starts when it is awaited (or handed to Runtime::start) and runs on one worker thread from start
// to end, so coroutines of one task never run at the same time.
//
//     Task<Answer> ask(Question question) {
//         const auto text = co_await blocking([&] { return read_file(question.path); });
//         co_return co_await send(text);
//     }
//
// Take parameters by value unless the caller awaits the task at once: otherwise, references may
// dangle when the task runs.
template <class T>
class [[nodiscard]] Task {
 public:
    using promise_type = task_detail::Promise<T>;

    Task(Task&& other) noexcept : coroutine_(std::exchange(other.coroutine_, nullptr)) {}
    Task& operator=(Task&& other) noexcept {
        std::swap(coroutine_, other.coroutine_);
        return *this;
    }
    ~Task() {
        if (coroutine_) coroutine_.destroy();
    }

    auto operator co_await() && noexcept { return Awaiter{coroutine_}; }

 private:
    struct Awaiter {
        std::coroutine_handle<promise_type> coroutine;

        bool await_ready() noexcept { return false; }
        template <class Promise>
        std::coroutine_handle<> await_suspend(std::coroutine_handle<Promise> caller) noexcept {
            coroutine.promise().context = caller.promise().context;
            coroutine.promise().continuation = caller;
            return coroutine;
        }
        T await_resume() { return coroutine.promise().take(); }
    };

    friend promise_type;
    explicit Task(std::coroutine_handle<promise_type> coroutine) : coroutine_(coroutine) {}

    std::coroutine_handle<promise_type> coroutine_;
};

template <class T>
Task<T> task_detail::Promise<T>::get_return_object() {
    return Task<T>(std::coroutine_handle<Promise>::from_promise(*this));
}
inline Task<void> task_detail::Promise<void>::get_return_object() {
    return Task<void>(std::coroutine_handle<Promise>::from_promise(*this));
}

// `co_await this_task()` returns the context of the running task without waiting.
struct this_task {
    bool await_ready() noexcept { return false; }
    template <class Promise>
    bool await_suspend(std::coroutine_handle<Promise> caller) noexcept {
        context = caller.promise().context;
        return false;
    }
    TaskContext& await_resume() noexcept { return *context; }

    TaskContext* context = nullptr;
};

// Base of everything that a task can wait for. The derived awaiter starts the operation in
// `begin()`, ends it early in `cancel()`, and calls `resume()` exactly once on the task's worker
// thread, never from within `begin`. Its `await_resume()` first calls `check_stopped()`.
class Wait : public Waiting {
 public:
    bool await_ready() noexcept { return false; }
    template <class Promise>
    bool await_suspend(std::coroutine_handle<Promise> caller) {
        caller_ = caller;
        return suspend(*caller.promise().context);
    }

 protected:
    enum class WhenStopped { go_on, wait_all_the_same };
    explicit Wait(WhenStopped when_stopped = WhenStopped::go_on) : when_stopped_(when_stopped) {}
    ~Wait() = default;

    // Starts the operation. Returns false if there is nothing to wait for; then `resume()` must not
    // be called. If this throws an exception, the task gets it from its `co_await`.
    virtual bool begin() = 0;

    void resume() {
        context_->waiting = nullptr;
        caller_.resume();
    }

    void check_stopped() const {
        if (context_->stopping) throw Cancelled();
    }

    TaskContext* context_ = nullptr;

 private:
    bool suspend(TaskContext& context) {
        context_ = &context;
        if (context.stopping && when_stopped_ == WhenStopped::go_on) return false;
        context.waiting = this;
        try {
            if (begin()) return true;
        } catch (...) {
            context.waiting = nullptr;
            throw;
        }
        context.waiting = nullptr;
        return false;
    }

    const WhenStopped when_stopped_;
    std::coroutine_handle<> caller_;
};

}  // namespace korvel
