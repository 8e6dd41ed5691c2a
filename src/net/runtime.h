#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

#include "net/task.h"

namespace boost::asio {
class io_context;
}

namespace korvel {

using Job = std::move_only_function<void()>;

// One thread with its event loop. Callable from any thread.
class Worker {
 public:
    explicit Worker(const std::string& thread_name);
    ~Worker();

    // Runs the job on this worker, after whatever runs there now.
    void post(Job job);

    // The worker whose thread this is, or null.
    static Worker* current();

    // For src/net only.
    boost::asio::io_context& io();

 private:
    struct Loop;
    std::unique_ptr<Loop> loop_;
};

// A started task. Its owner keeps this and thereby decides how long the task lives: the destructor
// stops it and waits until it has ended. Not to be destroyed on the task's own worker.
class [[nodiscard]] Running {
 public:
    Running() = default;
    Running(Running&&) noexcept = default;
    Running& operator=(Running&& other) noexcept;
    ~Running();

    // Asks the task to end; does not wait. Callable from any thread, the task's own included.
    void stop();
    // Waits for its end, at most so long. False when it still runs.
    bool wait(std::chrono::milliseconds limit = std::chrono::hours(24 * 365));
    bool ended() const;
    // The task may go on until the process ends.
    void detach();

    struct State;

 private:
    friend class Runtime;
    explicit Running(std::shared_ptr<State> state) : state_(std::move(state)) {}

    std::shared_ptr<State> state_;
};

// Worker threads that tasks are spread over. Callable from any thread.
class Runtime {
 public:
    Runtime(std::string name, unsigned workers);
    ~Runtime();

    // The one that commands and long-lived tasks use: one worker for each processor. It lasts until
    // the process ends.
    static Runtime& shared();

    // A Failure or other exception that leaves the task is printed: who cares for the outcome uses
    // a task that hands it over.
    Running start(Task<void> task);

    // Runs the task and waits for its result. Not on a worker thread.
    template <class T>
    T run(Task<T> task);

    Worker& next_worker();

 private:
    std::vector<std::unique_ptr<Worker>> workers_;
    std::atomic<unsigned> next_ = 0;
};

// Waits without holding the thread. It follows a stopped clock of the tests.
class sleep_for : public Wait {
 public:
    explicit sleep_for(std::chrono::nanoseconds duration) : duration_(duration) {}
    void await_resume() const { check_stopped(); }
    void cancel() override;

 private:
    bool begin() override;
    void wait_for_timer();

    struct Timer;
    std::chrono::nanoseconds duration_;
    std::shared_ptr<Timer> timer_;
};

namespace task_detail {

// Runs a job on the pool for blocking work, then `done` on the worker. Throws a std::system_error,
// and does neither, when the system gives no thread for it.
void run_blocking(Job job, Worker& worker, Job done);

template <class F>
class Blocking : public Wait {
 public:
    using Result = std::invoke_result_t<F>;

    explicit Blocking(F work) : work_(std::move(work)) {}

    Result await_resume() {
        check_stopped();
        if (failure_) std::rethrow_exception(failure_);
        if constexpr (!std::is_void_v<Result>) return std::move(*result_);
    }
    // The work may use what the waiting coroutine owns, so the task waits for its end in any case.
    void cancel() override {}

 private:
    bool begin() override {
        run_blocking([this] { work(); }, context_->worker, [this] { resume(); });
        return true;
    }
    void work() noexcept {
        try {
            if constexpr (std::is_void_v<Result>) {
                work_();
            } else {
                result_.emplace(work_());
            }
        } catch (...) {
            failure_ = std::current_exception();
        }
    }

    F work_;
    std::exception_ptr failure_;
    std::optional<std::conditional_t<std::is_void_v<Result>, std::monostate, Result>> result_;
};

}  // namespace task_detail

// Runs work that blocks (files, processes, the database) on a pool of its own:
// `co_await blocking([&] { return read(path); })`.
template <class F>
task_detail::Blocking<F> blocking(F work) {
    return task_detail::Blocking<F>(std::move(work));
}

// Tasks that run beside each other on the worker of the task that waits for them. The functions
// below are the safe ways to use it.
class Together {
 public:
    explicit Together(TaskContext& parent);
    Together(const Together&) = delete;
    // Ends the process when a task still runs: it might use what is being destroyed.
    ~Together();

    // The task runs at once, up to its first waiting.
    void start(Task<void> task);
    // Ends all of them early.
    void stop();
    // Waits until the last has ended; then throws the first failure, if there was one.
    Task<void> finished();

    struct State;

 private:
    std::shared_ptr<State> state_;
};

// Runs all of them and waits for the last. The first failure stops the others and is thrown.
Task<void> all_of(std::vector<Task<void>> tasks);

// Runs both; as soon as one ends, stops the other and gives the result of the first.
template <class A, class B>
auto first_of(Task<A> a, Task<B> b)
    -> Task<std::variant<std::conditional_t<std::is_void_v<A>, std::monostate, A>,
                         std::conditional_t<std::is_void_v<B>, std::monostate, B>>>;

// The task's result, or nothing when it takes longer; then it is stopped. For a task without a
// result true or false.
template <class T>
auto within(std::chrono::nanoseconds limit, Task<T> task)
    -> Task<std::conditional_t<std::is_void_v<T>, bool, std::optional<T>>>;

// Waits for the task, which goes on to its end even when the one who waits is stopped: for work
// that may not be left half done.
template <class T>
Task<T> to_the_end(Task<T> task);

// A one-slot wake-up: `notify` lets one waiting task go on, or the next one that waits. Several
// notifications before that count as one. Callable from any thread.
class Wakeup {
 public:
    Wakeup();
    void notify();
    Task<void> wait();

    struct State;

 private:
    std::shared_ptr<State> state_;
};

// A signal that is given once and stays: everybody who waits, now or later, goes on.
class Signal {
 public:
    Signal();
    void give();
    bool given() const;
    Task<void> wait();

 private:
    std::shared_ptr<Wakeup::State> state_;
};

// A lock that may be held while its holder waits: `const auto held = co_await mutex.lock();`
class TaskMutex {
 public:
    class Held {
     public:
        Held(Held&&) noexcept = default;
        Held& operator=(Held&&) = delete;
        ~Held();

     private:
        friend class TaskMutex;
        explicit Held(std::shared_ptr<Wakeup::State> mutex) : mutex_(std::move(mutex)) {}
        std::shared_ptr<Wakeup::State> mutex_;
    };

    TaskMutex();
    Task<Held> lock();

 private:
    std::shared_ptr<Wakeup::State> state_;
};

}  // namespace korvel

#include "net/runtime_tasks.h"
