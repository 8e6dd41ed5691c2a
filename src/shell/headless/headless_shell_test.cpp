/*
 * Checks in which order a shell without a screen runs its setup step, the calls of a page and its
 * exit. Both tests let the handlers given to the shell append to one record and compare it at the
 * end. In the first, the calls come from another thread; in the second, a call does its work on
 * another thread.
 */
#include "shell/headless/headless_shell.h"

#include <doctest/doctest.h>

#include <future>

using namespace korvel;
using shell::Call;

TEST_CASE("calls are served in order after the setup step, events go out, exit gives the status") {
    std::vector<std::string> seen;
    const auto call = [&](std::string name) {
        return Call{
            .window = "main",
            .name = name,
            .arguments = json::Object{},
            .resolve = [&](std::string result) { seen.push_back(result); },
            .reject = [&](const json::Value& reason) { seen.push_back(*reason.string()); },
        };
    };
    shell::HeadlessShell shell(
        {.main_window = {.label = "main", .title = "Korvel"}},
        [&](std::string_view event, const std::string& payload, const auto&) {
            seen.push_back(fmt::format("{} {}", event, payload));
        });
    std::jthread page([&] {
        shell.call(call("first"));
        shell.call(call("unknown"));
        shell.call(call("last"));
    });

    const auto status = shell.run({
        .set_up =
            [&] {
                // After the join, all three calls are waiting, so the expected order doesn't
                // depend on how fast the page's thread is. The title comes first in the record
                // because no call is served before this step ends.
                page.join();
                seen.push_back(shell.window("main")->title());
            },
        .command =
            [&](Call call) {
                // With false, the shell itself rejects the call, here with "Command unknown not
                // found".
                if (call.name == "unknown") return false;
                shell.emit("served", json::quoted(call.name));
                call.resolve("null");
                if (call.name == "last") shell.exit(3);
                return true;
            },
        .exiting = [&] { seen.push_back("exiting"); },
    });

    CHECK(status == 3);
    CHECK(seen == std::vector<std::string>{"Korvel", "served \"first\"", "null",
                                           "Command unknown not found", "served \"last\"", "null",
                                           "exiting"});
}

TEST_CASE("quitting waits for what pages have called before") {
    std::string done;
    shell::HeadlessShell shell({.main_window = {.label = "main"}}, {});
    shell.run({
        .set_up =
            [&] {
                shell.call({.window = "main", .name = "edit"});
                // The exit is requested before "edit" is served, yet "end" must come after its
                // work.
                shell.exit(0);
            },
        .command =
            [&](const Call&) {
                shell.calls().on_own_thread([&] {
                    // Gives an exit that didn't wait enough time to run `exiting` first, which
                    // would fail the check.
                    std::this_thread::sleep_for(std::chrono::milliseconds(20));
                    // The window's thread must still run jobs while the exit waits for this call.
                    std::promise<void> written;
                    shell.post([&] { done += "edit ", written.set_value(); });
                    written.get_future().wait();
                });
                return true;
            },
        .exiting = [&] { done += "end"; },
    });
    CHECK(done == "edit end");
}
