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

    // Returns the worker that the calling thread belongs to, or null.
    static Worker* current();

    // For src/net only.
    boost::asio::io_context& io();

 private:
    struct Loop;
    std::unique_ptr<Loop> loop_;
};

// A handle to a started task. The destructor stops the task and waits until the task has ended.
// Never destroy the handle on the task's own worker thread: the task couldn't end there, and the
// destructor would wait forever.
class [[nodiscard]] Running {
 public:
    Running() = default;
    Running(Running&&) noexcept = default;
    Running& operator=(Running&& other) noexcept;
    ~Running();

    // Asks the task to end; does not wait. Callable from any thread, the task's own included.
    void stop();
    // Waits until the task has ended, at most for `limit`. Returns false if it is still running.
    bool wait(std::chrono::milliseconds limit = std::chrono::hours(24 * 365));
    bool ended() const;
    // Gives up the handle: the task may run until the process ends.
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

    // The runtime for most of the program's tasks, with one worker thread for each processor. It
    // lasts until the process ends.
    static Runtime& shared();

    // Starts the task on the next worker thread. The caller doesn't learn whether the task fails:
    // an exception that leaves the task is only logged.
    Running start(Task<void> task);

    // Runs the task and waits for its result. Don't call this on a worker thread.
    template <class T>
    T run(Task<T> task);

    Worker& next_worker();

 private:
    std::vector<std::unique_ptr<Worker>> workers_;
    std::atomic<unsigned> next_ = 0;
};

// Lets the task sleep without blocking its thread. If a test has stopped the clock
// (times::StoppedClock), the task sleeps until the test has moved that clock far enough.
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

// Runs `job` on the pool for blocking work, then `done` on the worker. If the system can't create a
// thread for that, throws a std::system_error and runs neither.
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
    // Does nothing: a stopped task still waits for the work, which may use variables of the waiting
    // coroutine.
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

// Runs blocking work (files, processes, the database) on a separate pool of threads:
// `co_await blocking([&] { return read(path); })`.
template <class F>
task_detail::Blocking<F> blocking(F work) {
    return task_detail::Blocking<F>(std::move(work));
}

// A group of tasks that run concurrently on the worker thread of the parent task. Before the group
// is destroyed, `finished` must have returned. Prefer `all_of` and `first_of`, which make sure of
// that.
class TaskGroup {
 public:
    explicit TaskGroup(TaskContext& parent);
    TaskGroup(const TaskGroup&) = delete;
    // Ends the process if a task is still running: it might use variables that no longer exist.
    ~TaskGroup();

    // Runs the task at once, up to the first `co_await` at which it has to wait.
    void start(Task<void> task);
    // Asks all tasks to end; does not wait.
    void stop();
    // Waits until all tasks have ended, then throws the first failure, if there was one.
    Task<void> finished();

    struct State;

 private:
    std::shared_ptr<State> state_;
};

// Runs all tasks and waits for them. The first failure stops the others and is thrown.
Task<void> all_of(std::vector<Task<void>> tasks);

// Runs both tasks and returns the result of the one that ends first. The other one is stopped.
template <class A, class B>
auto first_of(Task<A> a, Task<B> b)
    -> Task<std::variant<std::conditional_t<std::is_void_v<A>, std::monostate, A>,
                         std::conditional_t<std::is_void_v<B>, std::monostate, B>>>;

// Returns the task's result. If the task takes longer than `limit`, stops it and returns nothing.
// For a task without a result, returns whether it ended in time.
template <class T>
auto within(std::chrono::nanoseconds limit, Task<T> task)
    -> Task<std::conditional_t<std::is_void_v<T>, bool, std::optional<T>>>;

// Waits for the task, but lets it run to its end even if the waiting task is stopped. For work that
// must not be left half done.
template <class T>
Task<T> to_the_end(Task<T> task);

// Lets one task wake another: `notify` wakes one waiting task. If none is waiting, the next `wait`
// returns at once; several notifications before that count as one. Callable from any thread.
class Wakeup {
 public:
    Wakeup();
    void notify();
    Task<void> wait();

    struct State;

 private:
    std::shared_ptr<State> state_;
};

// A signal that is given once and stays given: all tasks that wait for it, now or later, go on.
class Signal {
 public:
    Signal();
    void give();
    bool given() const;
    Task<void> wait();

 private:
    std::shared_ptr<Wakeup::State> state_;
};

// A mutex that a task may hold across a `co_await`: `const auto held = co_await mutex.lock();`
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
