#include "net/runtime.h"

#include <doctest/doctest.h>

#include "base/failure.h"

using namespace korvel;
using namespace std::chrono_literals;

namespace {

Runtime& runtime() {
    static Runtime runtime("test", 2);
    return runtime;
}

Task<int> later(std::chrono::milliseconds delay, int value) {
    co_await sleep_for(delay);
    co_return value;
}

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
    CHECK(runtime().run(work()) == 42);

    const auto failing = []() -> Task<void> {
        co_await blocking([] { throw Failure("磁盘已满"); });
    };
    CHECK_THROWS_WITH_AS(runtime().run(failing()), "磁盘已满", Failure);
}

TEST_CASE("the owner of a task ends it by letting go") {
    bool ended = false;
    {
        const auto running = runtime().start(for_ever(ended));
    }
    // Stopped before it began or while it waited: either way nothing of it is left.
    auto running = runtime().start(for_ever(ended));
    std::this_thread::sleep_for(5ms);
    running.stop();
    CHECK(running.wait(5s));
    CHECK(ended);
}

TEST_CASE("the first of two tasks stops the other") {
    const auto race = []() -> Task<bool> {
        bool stopped = false;
        const auto first = co_await first_of(for_ever(stopped), later(1ms, 7));
        co_return stopped&& std::get<1>(first) == 7;
    };
    CHECK(runtime().run(race()));
}

TEST_CASE("a time limit ends a task and a failure passes through it") {
    const auto limited = []() -> Task<void> {
        CHECK_FALSE(co_await within(1ms, later(1h, 1)));
        CHECK(co_await within(1h, later(1ms, 1)) == 1);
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
        co_await within(1h, first_of(for_ever(ended), later(1h, 1)));
    };
    auto running = runtime().start(outer(ended));
    std::this_thread::sleep_for(5ms);
    running.stop();
    CHECK(running.wait(5s));
    CHECK(ended);
}

TEST_CASE("a task lock admits one holder at a time, also when waiting ones are stopped") {
    TaskMutex mutex;
    int inside = 0, most = 0, total = 0;
    const auto enter = [](TaskMutex& mutex, int& inside, int& most, int& total) -> Task<void> {
        const auto held = co_await mutex.lock();
        most = std::max(most, ++inside);
        ++total;
        const std::unique_ptr<int, void (*)(int*)> leave(&inside, [](int* inside) { --*inside; });
        co_await sleep_for(100us);
    };
    std::vector<Running> tasks;
    for (int i = 0; i < 20; ++i) {
        tasks.push_back(runtime().start(enter(mutex, inside, most, total)));
    }
    for (int i = 1; i < 20; i += 2) tasks[i].stop();
    for (auto& task : tasks) CHECK(task.wait(5s));
    CHECK(most == 1);
    CHECK(total >= 10);
    runtime().run([](TaskMutex& mutex) -> Task<void> { co_await mutex.lock(); }(mutex));
}

TEST_CASE("a wake-up before the waiting counts once, a signal stays") {
    const auto waiting = []() -> Task<void> {
        Wakeup wakeup;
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
