#include "shell/single_instance.h"

#include <doctest/doctest.h>
#include <glib.h>

#include "support/test_home.h"

using namespace korvel;
using shell::SingleInstance;

TEST_CASE("who starts the program again reaches the running one, or follows one that ends") {
    const TestHome home;
    int started_again = 0;
    auto first = SingleInstance::take(home.path());
    first->on_started_again = [&] { ++started_again; };
    CHECK(!SingleInstance::take(home.path()));
    g_main_context_iteration(nullptr, false);
    CHECK(started_again == 1);

    first->stop_listening();
    std::jthread end([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        first.reset();
    });
    CHECK(SingleInstance::take(home.path()));
}
