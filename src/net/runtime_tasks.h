/*
 * Runs tasks for a caller that wants their result, and throws their failures again on the caller's
 * side. A plain thread blocks on a promise that a worker fulfils. Competing tasks share the
 * parent's worker, where the first to end stops the group, and a time limit is such a race against
 * a sleeping task. A task that must not be cut short moves to the shared runtime, out of reach of
 * the waiting task's stop.
 */
#pragma once
// The templates of runtime.h, which includes this file at its end.

#include <future>

namespace korvel {

namespace task_detail {

// A variant can't hold void, so a task without a result yields a monostate.
template <class T>
using Plain = std::conditional_t<std::is_void_v<T>, std::monostate, T>;

template <class T>
Task<Plain<T>> plain_result(Task<T> task) {
    if constexpr (std::is_void_v<T>) {
        co_await std::move(task);
        co_return std::monostate{};
    } else {
        co_return co_await std::move(task);
    }
}

template <std::size_t Index, class First, class T>
Task<void> race(First& first, TaskGroup& others, Task<T> task) {
    try {
        auto result = co_await plain_result(std::move(task));
        // A stopped loser can still end with a result if it doesn't wait again; the winner's must
        // stay. Both run on one thread, so `first` needs no lock.
        if (!first) first.emplace(std::in_place_index<Index>, std::move(result));
    } catch (...) {
        others.stop();
        throw;
    }
    others.stop();
}

template <class T>
Task<void> hand_over(Task<T> task, std::promise<T>& result) {
    try {
        if constexpr (std::is_void_v<T>) {
            co_await std::move(task);
            result.set_value();
        } else {
            result.set_value(co_await std::move(task));
        }
    } catch (...) {
        result.set_exception(std::current_exception());
    }
}

}  // namespace task_detail

template <class T>
T Runtime::run(Task<T> task) {
    // A worker that waits here could wait forever: the task may run on the same worker.
    if (Worker::current()) throw std::logic_error("a task has to co_await another");
    std::promise<T> result;
    auto future = result.get_future();
    // Declared after `result`, so that its destructor waits for the task's end before the promise
    // that the task refers to is destroyed.
    const auto running = start(task_detail::hand_over(std::move(task), result));
    return future.get();
}

template <class A, class B>
auto first_of(Task<A> a, Task<B> b)
    -> Task<std::variant<std::conditional_t<std::is_void_v<A>, std::monostate, A>,
                         std::conditional_t<std::is_void_v<B>, std::monostate, B>>> {
    std::optional<std::variant<task_detail::Plain<A>, task_detail::Plain<B>>> first;
    TaskGroup both(co_await this_task());
    both.start(task_detail::race<0>(first, both, std::move(a)));
    // If `a` ended without waiting, the group is already stopped and `b` starts with `stopping`
    // set.
    both.start(task_detail::race<1>(first, both, std::move(b)));
    co_await both.finished();
    co_return std::move(*first);
}

template <class T>
Task<T> to_the_end(Task<T> task) {
    struct Outcome {
        Signal ended;
        std::optional<T> result;
        std::exception_ptr failure;
    };
    const auto run = [](Task<T> task, std::shared_ptr<Outcome> outcome) -> Task<void> {
        try {
            outcome->result.emplace(co_await std::move(task));
        } catch (...) {
            outcome->failure = std::current_exception();
        }
        // Comes last, because the waiting task may be on another thread and reads the outcome once
        // the signal is given.
        outcome->ended.give();
    };
    // Shared, because a stopped waiter leaves by an exception while the detached task still writes
    // here.
    const auto outcome = std::make_shared<Outcome>();
    Runtime::shared().start(run(std::move(task), outcome)).detach();
    co_await outcome->ended.wait();
    if (outcome->failure) std::rethrow_exception(outcome->failure);
    co_return std::move(*outcome->result);
}

template <class T>
auto within(std::chrono::nanoseconds limit, Task<T> task)
    -> Task<std::conditional_t<std::is_void_v<T>, bool, std::optional<T>>> {
    const auto timer = [](std::chrono::nanoseconds limit) -> Task<void> {
        co_await sleep_for(limit);
    };
    auto first = co_await first_of(std::move(task), timer(limit));
    if constexpr (std::is_void_v<T>) {
        co_return first.index() == 0;
    } else {
        // Index 1 is the timer. The task starts first, so one that never waits returns its result
        // even with a limit of 0.
        if (first.index() != 0) co_return std::nullopt;
        co_return std::move(std::get<0>(first));
    }
}

}  // namespace korvel
