/*
 * Checks with four jobs, placed alternately on the two threads, that each waits for the one
 * before.
 */
#include "shell/call_order.h"

#include <doctest/doctest.h>

#include <future>

#include "support/patience.h"

using namespace korvel;
using namespace std::chrono_literals;
using shell::CallOrder;
using shell::EventLoop;

TEST_CASE("calls take effect in their order, and the window's thread stays free meanwhile") {
    EventLoop loop(EventLoop::Context::own);
    CallOrder calls(loop);
    const auto window_thread = std::this_thread::get_id();
    std::string done;
    bool free_meanwhile = false;
    std::promise<void> file_read;

    loop.run([&] {
        // With nothing queued, the job runs inside the call itself.
        calls.on_window_thread([&] { done += "a"; });
        CHECK(done == "a");
        // This job ends only when the job posted below sets `file_read` on the window's thread. If
        // the queue blocked that thread, the wait would run out and the check would fail.
        calls.on_own_thread([&] {
            CHECK(std::this_thread::get_id() != window_thread);
            CHECK(file_read.get_future().wait_for(patience) == std::future_status::ready);
            done += "b";
        });
        calls.on_window_thread([&] {
            CHECK(std::this_thread::get_id() == window_thread);
            done += "c";
        });
        calls.on_own_thread([&] {
            done += "d";
            loop.quit();
        });
        loop.post([&] {
            free_meanwhile = done == "a";
            file_read.set_value();
        });
    });
    CHECK(free_meanwhile);
    CHECK(done == "abcd");
}
