#include "net/runtime.h"

#include <malloc.h>
#include <pthread.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <condition_variable>
#include <list>

#include "base/blocking.h"
#include "base/log.h"
#include "base/times.h"

namespace korvel {

namespace asio = boost::asio;

// ---- Workers

namespace {
thread_local Worker* current_worker = nullptr;

struct JobHandler {
    Job job;
    void operator()() { job(); }
};

// Makes the C library keep freed memory. By default, it returns the buffers of each request to the
// system, which has to clear them again for the next request.
void keep_freed_memory() {
    static const bool kept =
        mallopt(M_MMAP_THRESHOLD, 8 << 20) && mallopt(M_TRIM_THRESHOLD, 16 << 20);
    (void)kept;
}
}  // namespace

struct Worker::Loop {
    asio::io_context io{1};
    asio::executor_work_guard<asio::io_context::executor_type> keep_running = make_work_guard(io);
    std::thread thread;
};

Worker::Worker(const std::string& thread_name) : loop_(std::make_unique<Loop>()) {
    keep_freed_memory();
    loop_->thread = std::thread([this, name = thread_name.substr(0, 15)] {
        pthread_setname_np(pthread_self(), name.c_str());
        current_worker = this;
        const NoBlocking many_tasks_wait_here;
        loop_->io.run();
    });
}

Worker::~Worker() {
    loop_->io.stop();
    loop_->thread.join();
}

void Worker::post(Job job) {
    asio::post(loop_->io, JobHandler{std::move(job)});
}

Worker* Worker::current() {
    return current_worker;
}

boost::asio::io_context& Worker::io() {
    return loop_->io;
}

// ---- Started tasks

struct Running::State {
    explicit State(Worker& worker) : context(worker) {}

    TaskContext context;
    std::mutex mutex;
    std::condition_variable changed;
    bool ended = false;
};

namespace {

// The type of a task's outermost coroutine. Its promise holds the task's context, which all awaited
// coroutines inherit. The outermost coroutine destroys itself when it ends.
struct Outermost {
    struct promise_type {
        template <class... Rest>
        promise_type(TaskContext& context, Rest&&...) : context(&context) {}
        Outermost get_return_object() { return {}; }
        std::suspend_never initial_suspend() noexcept { return {}; }
        std::suspend_never final_suspend() noexcept { return {}; }
        void return_void() {}
        void unhandled_exception() { std::terminate(); }
        TaskContext* context;
    };
};

Outermost run_to_end(TaskContext&, Task<void> task,
                     std::move_only_function<void(std::exception_ptr)> ended) {
    std::exception_ptr failure;
    try {
        // Move the task into this block, so that the task and everything that its coroutines hold
        // are destroyed before `ended` is called.
        auto owned = std::move(task);
        co_await std::move(owned);
    } catch (const Cancelled&) {
    } catch (...) {
        failure = std::current_exception();
    }
    ended(failure);
}

void print_failure(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const std::exception& error) {
        log_line("[task] ended by a failure: {}", error.what());
    } catch (...) {
        log_line("[task] ended by an unknown exception");
    }
}

}  // namespace

Running& Running::operator=(Running&& other) noexcept {
    if (this != &other) {
        Running old(std::move(*this));
        state_ = std::move(other.state_);
    }
    return *this;
}

Running::~Running() {
    if (!state_) return;
    stop();
    wait();
}

void Running::stop() {
    if (!state_) return;
    state_->context.worker.post([state = state_] { state->context.stop(); });
}

bool Running::wait(std::chrono::milliseconds limit) {
    if (!state_) return true;
    std::unique_lock lock(state_->mutex);
    return state_->changed.wait_for(lock, limit, [this] { return state_->ended; });
}

bool Running::ended() const {
    if (!state_) return true;
    const std::scoped_lock lock(state_->mutex);
    return state_->ended;
}

void Running::detach() {
    state_.reset();
}

Runtime::Runtime(std::string name, unsigned workers) {
    for (unsigned i = 0; i < std::max(workers, 1u); ++i) {
        workers_.push_back(std::make_unique<Worker>(name));
    }
}

Runtime::~Runtime() = default;

Runtime& Runtime::shared() {
    static auto* runtime = new Runtime("korvel-worker", std::thread::hardware_concurrency());
    return *runtime;
}

Worker& Runtime::next_worker() {
    return *workers_[next_++ % workers_.size()];
}

Running Runtime::start(Task<void> task) {
    auto state = std::make_shared<Running::State>(next_worker());
    state->context.worker.post([state, task = std::move(task)]() mutable {
        run_to_end(state->context, std::move(task), [state](std::exception_ptr failure) {
            if (failure) print_failure(failure);
            const std::scoped_lock lock(state->mutex);
            state->ended = true;
            state->changed.notify_all();
        });
    });
    return Running(std::move(state));
}

// ---- Time

struct sleep_for::Timer {
    asio::steady_timer clock;
    std::chrono::nanoseconds left{0};  // Time still to sleep when `clock` fires.
};

bool sleep_for::begin() {
    auto& worker = context_->worker;
    timer_ = std::make_shared<Timer>(asio::steady_timer(worker.io(), duration_));
    const std::weak_ptr waiting = timer_;
    const auto reached = [waiting, &worker](std::chrono::nanoseconds left) {
        // Use `worker` only if the timer still exists, because then the sleeping task and its
        // worker still exist, too.
        const auto timer = waiting.lock();
        if (!timer) return;
        worker.post([timer, left] {
            timer->left = left;
            timer->clock.cancel();
        });
    };
    if (times::wait_on_stopped_clock(duration_, reached)) {
        timer_->clock.expires_after(std::chrono::hours(24 * 365));
    }
    wait_for_timer();
    return true;
}

void sleep_for::wait_for_timer() {
    timer_->clock.async_wait([this](const boost::system::error_code&) {
        const auto left = std::exchange(timer_->left, {});
        if (left.count() <= 0 || context_->stopping) return resume();
        timer_->clock.expires_after(left);
        wait_for_timer();
    });
}

void sleep_for::cancel() {
    timer_->clock.cancel();
}

// ---- Blocking work

namespace {

// Threads for work that blocks. A thread that has been idle for a while ends.
class BlockingPool {
 public:
    void run(Job job) {
        const std::scoped_lock lock(mutex_);
        // Add the thread before the job. If the system can't create a thread, this throws, and the
        // job must not run then.
        if (idle_ <= jobs_.size() && threads_ < most_threads) add_thread();
        jobs_.push_back(std::move(job));
        wake_.notify_one();
    }

 private:
    static constexpr std::size_t most_threads = 256;

    void add_thread() {
        try {
            std::thread([this] { serve(); }).detach();
            ++threads_;
        } catch (const std::system_error&) {
            // The system can't create another thread. If the pool already has some, ignore that,
            // because the job only has to wait longer.
            if (threads_ == 0) throw;
        }
    }

    void serve() {
        pthread_setname_np(pthread_self(), "korvel-blocking");
        std::unique_lock lock(mutex_);
        while (true) {
            ++idle_;
            const auto found =
                wake_.wait_for(lock, std::chrono::seconds(10), [this] { return !jobs_.empty(); });
            --idle_;
            if (!found) break;
            auto job = std::move(jobs_.front());
            jobs_.pop_front();
            lock.unlock();
            job();
            job = nullptr;
            lock.lock();
        }
        --threads_;
    }

    std::mutex mutex_;
    std::condition_variable wake_;
    std::deque<Job> jobs_;
    std::size_t threads_ = 0, idle_ = 0;
};

}  // namespace

void task_detail::run_blocking(Job job, Worker& worker, Job done) {
    static auto* pool = new BlockingPool;
    pool->run([job = std::move(job), &worker, done = std::move(done)]() mutable {
        job();
        worker.post(std::move(done));
    });
}

// ---- Concurrent tasks

struct TaskGroup::State {
    explicit State(TaskContext& parent) : worker(parent.worker) {}

    void ended(std::exception_ptr child_failure) {
        if (child_failure && !failure) failure = child_failure;
        --running;
        if (running == 0 && when_all_ended) worker.post(std::exchange(when_all_ended, nullptr));
    }

    Worker& worker;
    std::list<std::shared_ptr<TaskContext>> children;
    std::size_t running = 0;
    bool stopped = false;
    std::exception_ptr failure;
    Job when_all_ended;
};

namespace {

void stop_all(TaskGroup::State& state) {
    state.stopped = true;
    // Copy the list, because a stopped task may end at once and remove itself from it.
    const auto children = state.children;
    for (const auto& child : children) child->stop();
}

class AllEnded : public Wait {
 public:
    explicit AllEnded(TaskGroup::State& state)
        : Wait(WhenStopped::wait_all_the_same), state_(state) {}
    void await_resume() const noexcept {}
    void cancel() override { stop_all(state_); }

 private:
    bool begin() override {
        if (state_.running == 0) return false;
        state_.when_all_ended = [this] { resume(); };
        if (context_->stopping) cancel();
        return true;
    }

    TaskGroup::State& state_;
};

}  // namespace

TaskGroup::TaskGroup(TaskContext& parent) : state_(std::make_shared<State>(parent)) {}

TaskGroup::~TaskGroup() {
    if (state_->running == 0) return;
    log_line("[task] tasks beside each other were left running");
    std::terminate();
}

void TaskGroup::start(Task<void> task) {
    auto context = std::make_shared<TaskContext>(state_->worker);
    context->stopping = state_->stopped;
    const auto place = state_->children.insert(state_->children.end(), context);
    ++state_->running;
    run_to_end(*context, std::move(task), [state = state_, context, place](auto failure) {
        state->children.erase(place);
        state->ended(failure);
    });
}

void TaskGroup::stop() {
    stop_all(*state_);
}

Task<void> TaskGroup::finished() {
    co_await AllEnded(*state_);
    if ((co_await this_task()).stopping) throw Cancelled();
    if (state_->failure) std::rethrow_exception(state_->failure);
}

Task<void> all_of(std::vector<Task<void>> tasks) {
    const auto stop_at_failure = [](Task<void> task, TaskGroup& others) -> Task<void> {
        try {
            co_await std::move(task);
        } catch (...) {
            others.stop();
            throw;
        }
    };
    TaskGroup all(co_await this_task());
    for (auto& task : tasks) all.start(stop_at_failure(std::move(task), all));
    co_await all.finished();
}

// ---- Wake-ups, signals, locks: one state serves all three

namespace {
class Ticket;
}

// The state of a Wakeup, a Signal or a TaskMutex. `mutex` guards every member.
struct Wakeup::State {
    explicit State(bool open) : open(open) {}

    // Wakes one waiting task. With `for_good`, wakes all of them and lets later ones pass.
    void release(bool for_good = false);

    std::mutex mutex;
    bool open;  // The next task need not wait.
    bool stays_open = false;
    std::deque<Ticket*> queue;
};

namespace {

class Ticket : public Wait {
 public:
    explicit Ticket(Wakeup::State& state) : state_(state) {}

    void await_resume() {
        if (!context_->stopping) return;
        if (granted_) state_.release();
        throw Cancelled();
    }
    void cancel() override {
        {
            const std::scoped_lock lock(state_.mutex);
            // If this object isn't in the queue any more, `grant` has already posted the call of
            // `resume`.
            if (std::erase(state_.queue, this) == 0) return;
        }
        context_->worker.post([this] { resume(); });
    }
    // The caller holds the state's mutex.
    void grant() {
        granted_ = true;
        context_->worker.post([this] { resume(); });
    }

 private:
    bool begin() override {
        const std::scoped_lock lock(state_.mutex);
        if (!state_.open) {
            state_.queue.push_back(this);
            return true;
        }
        state_.open = state_.stays_open;
        granted_ = true;
        return false;
    }

    Wakeup::State& state_;
    bool granted_ = false;
};

}  // namespace

void Wakeup::State::release(bool for_good) {
    const std::scoped_lock lock(mutex);
    stays_open = stays_open || for_good;
    if (queue.empty() || stays_open) open = true;
    while (!queue.empty()) {
        auto* next = queue.front();
        queue.pop_front();
        next->grant();
        if (!stays_open) break;
    }
}

Wakeup::Wakeup() : state_(std::make_shared<State>(false)) {}

void Wakeup::notify() {
    state_->release();
}

Task<void> Wakeup::wait() {
    const auto state = state_;
    co_await Ticket(*state);
}

Signal::Signal() : state_(std::make_shared<Wakeup::State>(false)) {}

void Signal::give() {
    state_->release(true);
}

bool Signal::given() const {
    const std::scoped_lock lock(state_->mutex);
    return state_->stays_open;
}

Task<void> Signal::wait() {
    const auto state = state_;
    co_await Ticket(*state);
}

TaskMutex::TaskMutex() : state_(std::make_shared<Wakeup::State>(true)) {}

TaskMutex::Held::~Held() {
    if (mutex_) mutex_->release();
}

Task<TaskMutex::Held> TaskMutex::lock() {
    const auto state = state_;
    co_await Ticket(*state);
    co_return Held(state);
}

}  // namespace korvel
