/*
 * Runs two instances on the same folder within one process. The second is taken on another thread,
 * because `take` blocks while this thread plays the first.
 */
#include "shell/single_instance.h"

#include <doctest/doctest.h>
#include <glib.h>

#include <future>

#include "support/test_home.h"

using namespace korvel;
using namespace std::chrono_literals;
using shell::SingleInstance;

TEST_CASE("starting the program again reaches the running one") {
    const TestHome home;
    int started_again = 0;
    const auto first = SingleInstance::take(home.path());
    first->on_started_again = [&] { ++started_again; };
    auto second = std::async(std::launch::async, SingleInstance::take, home.path());
    while (second.wait_for(1ms) != std::future_status::ready) {
        // The first instance answers from the main loop, so the loop has to turn while the second
        // waits. The call doesn't block, so the future is checked again.
        g_main_context_iteration(nullptr, false);
    }
    CHECK(!second.get());
    CHECK(started_again == 1);
}

TEST_CASE("a program that is started again waits for one that is ending") {
    // Test two ways to end: an instance that quits closes its socket first, but one that was killed
    // doesn't.
    for (const bool killed : {false, true}) {
        CAPTURE(killed);
        const TestHome home;
        auto first = SingleInstance::take(home.path());
        if (!killed) first->stop_listening();
        auto second = std::async(std::launch::async, SingleInstance::take, home.path());
        // Nothing turns the main loop here, so a socket left open accepts the connection without
        // answering, like that of a killed process.
        CHECK(second.wait_for(200ms) == std::future_status::timeout);
        // Closes any open socket, which ends the second's wait for an answer, and then releases
        // the lock.
        first.reset();
        CHECK(second.get());
    }
}
