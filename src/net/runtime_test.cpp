/*
 * Tests how tasks run, wait, stop and fail, mostly on one shared Runtime that is made on first
 * use. A case drives it either with `run`, which hands the task's result or failure back to the
 * test, or with `start`, whose Running handle owns the task and can stop it. Tasks report through
 * references to the test's local variables, so a test waits for a task before it reads them. The
 * short sleeps before a stop let a task first reach the place where it waits.
 */
#include "net/runtime.h"

#include <doctest/doctest.h>
#include <pthread.h>

#include "base/files.h"
#include "base/times.h"
#include "net/background_tasks.h"
#include "support/patience.h"

using namespace korvel;
using namespace std::chrono_literals;

namespace {

// Two workers: the clock test below relies on this number.
Runtime& runtime() {
    static Runtime runtime("test", 2);
    return runtime;
}

Task<int> later(std::chrono::milliseconds delay, int value) {
    co_await sleep_for(delay);
    co_return value;
}

// A destructor sets `ended`, because a stopped task leaves its `co_await` by an exception and
// would skip any statement after it. `ended` has to outlive the task.
Task<void> for_ever(bool& ended) {
    struct AtEnd {
        bool& flag;
        ~AtEnd() { flag = true; }
    } at_end{ended};
    co_await sleep_for(1h);
}

}  // namespace

TEST_CASE("a task waits for time, blocking work and other tasks, and hands failures on") {
    const auto work = []() -> Task<int> {
        const int blocked = co_await blocking([] { return 40; });
        co_return blocked + co_await later(1ms, 2);
    };
    // 40 comes from the blocking work and 2 from the awaited task.
    CHECK(runtime().run(work()) == 42);

    const auto failing = []() -> Task<void> {
        co_await blocking([] { throw Failure("磁盘已满"); });
    };
    CHECK_THROWS_WITH_AS(runtime().run(failing()), "磁盘已满", Failure);
}

TEST_CASE("a task ends with its owner") {
    bool ended = false;
    {
        // The handle dies at the end of this block, and `ended` is checked without waiting. So the
        // handle's destructor has to stop the task and also wait until it has unwound.
        const auto running = runtime().start(for_ever(ended));
    }
    CHECK(ended);

    // Stop a second task by calling `stop` while it sleeps.
    ended = false;
    auto running = runtime().start(for_ever(ended));
    std::this_thread::sleep_for(5ms);
    running.stop();
    CHECK(running.wait(patience));
    CHECK(ended);
}

TEST_CASE("the first of two tasks stops the other") {
    const auto race = []() -> Task<bool> {
        bool stopped = false;
        // `stopped` is read right afterwards, so `first_of` may return only once the loser has
        // unwound. The index in the variant tells the winner: here 1, for `later`.
        const auto first = co_await first_of(for_ever(stopped), later(1ms, 7));
        co_return stopped&& std::get<1>(first) == 7;
    };
    CHECK(runtime().run(race()));
}

TEST_CASE("a time limit ends a task and a failure passes through it") {
    const auto limited = []() -> Task<void> {
        // `within` gives an empty result when the time runs out, otherwise the task's value.
        CHECK_FALSE(co_await within(1ms, later(1h, 1)));
        CHECK(co_await within(1h, later(1ms, 1)) == 1);
        // `co_return` makes this lambda a coroutine, so the failure arises when the task is
        // awaited, not when `failing()` is called.
        const auto failing = []() -> Task<void> { co_return throw Failure("no"); };
        bool failed = false;
        try {
            co_await within(1h, failing());
        } catch (const Failure&) {
            failed = true;
        }
        CHECK(failed);
    };
    runtime().run(limited());
}

TEST_CASE("stopping a task stops what it waits for, several levels down") {
    bool ended = false;
    const auto outer = [](bool& ended) -> Task<void> {
        // The stop has to pass through `within` and `first_of` to reach the sleep in `for_ever`.
        co_await within(1h, first_of(for_ever(ended), later(1h, 1)));
    };
    auto running = runtime().start(outer(ended));
    std::this_thread::sleep_for(5ms);
    running.stop();
    CHECK(running.wait(patience));
    CHECK(ended);
}

TEST_CASE("a task lock admits one holder at a time, also when waiting ones are stopped") {
    TaskMutex mutex;
    int inside = 0, most = 0, total = 0;
    // The counters are plain integers because only the holder of the lock touches them. Two
    // holders at once would raise `most` to 2.
    const auto enter = [](TaskMutex& mutex, int& inside, int& most, int& total) -> Task<void> {
        const auto held = co_await mutex.lock();
        most = std::max(most, ++inside);
        ++total;
        // Serves as a scope guard, so `inside` also falls when a stop unwinds the task. It's
        // declared after `held` and so destroyed before it, while the lock is still held.
        const std::unique_ptr<int, void (*)(int*)> leave(&inside, [](int* inside) { --*inside; });
        co_await sleep_for(100us);
    };
    std::vector<Running> tasks;
    for (int i = 0; i < 20; ++i) {
        tasks.push_back(runtime().start(enter(mutex, inside, most, total)));
    }
    // Stops the ten tasks with odd numbers. The other ten must all get in, but a stopped one may
    // have been in already, hence `total >= 10`.
    for (int i = 1; i < 20; i += 2) tasks[i].stop();
    for (auto& task : tasks) CHECK(task.wait(patience));
    CHECK(most == 1);
    CHECK(total >= 10);
    // Would wait for ever if a stopped task had kept the lock.
    runtime().run([](TaskMutex& mutex) -> Task<void> { co_await mutex.lock(); }(mutex));
}

TEST_CASE("a wake-up before the waiting counts once, a signal stays") {
    const auto waiting = []() -> Task<void> {
        Wakeup wakeup;
        // Two notifications before the wait merge into one: the first wait below succeeds, the
        // second runs out of time.
        wakeup.notify();
        wakeup.notify();
        CHECK(co_await within(1h, wakeup.wait()));
        CHECK_FALSE(co_await within(1ms, wakeup.wait()));

        Signal signal;
        signal.give();
        co_await signal.wait();
        co_await signal.wait();
        CHECK(signal.given());
    };
    runtime().run(waiting());
}

TEST_CASE("a task sleeps by the stopped clock, and by the real one once that is gone") {
    std::atomic<int> woken = 0;
    const auto sleep = [](std::chrono::milliseconds duration, auto& woken) -> Task<void> {
        co_await sleep_for(duration);
        ++woken;
    };
    // Optional, so that the test can remove the clock while a task still sleeps by it.
    std::optional<times::StoppedClock> clock(std::in_place);
    auto first = runtime().start(sleep(20ms, woken));
    auto second = runtime().start(sleep(1h + 20ms, woken));
    std::this_thread::sleep_for(50ms);
    // Once each of the two workers has run another task, both tasks above are asleep.
    for (int i = 0; i < 2; ++i) runtime().run(later(0ms, i));
    CHECK(woken == 0);
    // This passes the first task's 20ms but leaves the second 20ms short. Those pass only by the
    // real clock, after the reset.
    clock->advance(1h);
    CHECK(first.wait(patience));
    CHECK(woken == 1);
    clock.reset();
    CHECK(second.wait(patience));
}

TEST_CASE("tasks neither wait for each other's worker nor for files") {
    const auto outer = []() -> Task<void> {
        CHECK_THROWS_AS(runtime().run(later(1ms, 1)), std::logic_error);
        CHECK_THROWS_AS(files::read("/proc/self/stat"), std::logic_error);
        // The same read is accepted here, because blocking work doesn't run on the worker.
        co_await blocking([] { files::read("/proc/self/stat"); });
    };
    runtime().run(outer());
}

TEST_CASE("work for which the system gives no thread is either done later or refused") {
    // Makes new threads fail: each asks for a stack larger than any machine's memory.
    struct NoThreads {
        NoThreads() {
            REQUIRE(pthread_getattr_default_np(&usual) == 0);
            pthread_attr_t refused;
            pthread_attr_init(&refused);
            pthread_attr_setstacksize(&refused, std::size_t{1} << 46);
            REQUIRE(pthread_setattr_default_np(&refused) == 0);
        }
        ~NoThreads() { pthread_setattr_default_np(&usual); }
        pthread_attr_t usual;
    };

    std::array<std::atomic<int>, 300> outcomes{};
    // Either the work or the handler counts, so 1 means done or refused exactly once, and 0 would
    // mean lost.
    const auto work = [](auto& outcome) -> Task<void> {
        try {
            co_await blocking([&] {
                std::this_thread::sleep_for(1ms);
                ++outcome;
            });
        } catch (const std::system_error&) {
            ++outcome;
        }
    };
    // Fetched before threads are refused, because the first call makes the Runtime.
    auto& workers = runtime();
    {
        const NoThreads now;
        CHECK_THROWS_AS(std::thread([] {}).join(), std::system_error);
        std::vector<Running> tasks;
        for (auto& outcome : outcomes) tasks.push_back(workers.start(work(outcome)));
        for (auto& task : tasks) CHECK(task.wait(patience));
    }
    CHECK(std::ranges::all_of(outcomes, [](const auto& outcome) { return outcome == 1; }));
}

TEST_CASE("background tasks end with their owner, and none begins afterwards") {
    bool ended = false, late = true;
    BackgroundTasks tasks;
    tasks.start(for_ever(ended));
    std::this_thread::sleep_for(5ms);
    CHECK(tasks.stop(patience));
    CHECK(ended);
    // `late` is a parameter, not a capture: the lambda is gone after this statement, and captures
    // would go with it.
    tasks.start([](bool& late) -> Task<void> {
        late = false;
        co_return;
    }(late));
    CHECK(tasks.stop(patience));
    CHECK(late);
}
