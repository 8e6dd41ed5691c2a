/*
 * Talks to small shell scripts through JsonLines to test how messages are matched, buffered and
 * ended. Each conversation is a coroutine that `run` drives to its end, so the program is
 * destroyed before the test goes on.
 */
#include "net/json_lines.h"

#include <doctest/doctest.h>

#include "support/patience.h"
#include "support/test_home.h"

using namespace korvel;
using namespace std::chrono_literals;

namespace {

process::Command shell(const std::string& script) {
    return {.program = "sh", .arguments = {"-c", script}};
}

// Blocks until the conversation is over. `conversation` lives as long, so a coroutine lambda can
// use its captures.
template <class F>
auto run(F conversation) {
    return Runtime::shared().run(conversation());
}

}  // namespace

TEST_CASE("a request finds its response among other lines, and the next message is not lost") {
    run([]() -> Task<void> {
        auto program = co_await JsonLines::start(shell(R"(
            read -r line; echo "$line" >&2
            echo 'starting'; echo '{"method":"started"}'; echo '{"id":7,"method":"approve"}'
            echo '{"id":7,"result":"yes"}'; printf '{"method":'; read -r line; echo '"done"}'
            read -r line; exit 3)"));
        const auto response = co_await program.ask(7, "start", {{"now", true}});
        CHECK(response["result"] == json::Value("yes"));

        // Half a line has arrived by now. Stopping `receive` must leave it buffered, so that
        // "done" can complete it.
        CHECK_FALSE(co_await within(20ms, program.receive()));
        // Any line will do here: it only releases the script's next `read`.
        co_await program.send(nullptr);
        CHECK((co_await program.receive())["method"] == json::Value("done"));
        CHECK(program.errors() == "{\"id\":7,\"method\":\"start\",\"params\":{\"now\":true}}\n");

        co_await program.send(nullptr);
        CHECK_THROWS_AS(co_await program.receive(), ProgramEnded);
        CHECK((co_await program.stop()).status == 3);
    });
}

TEST_CASE("long lines pass both ways while the program also fills its standard error") {
    run([]() -> Task<void> {
        // If nobody emptied standard error, `head` would block and `cat` would never start.
        auto program =
            co_await JsonLines::start(shell("head -c 300000 /dev/zero >&2; cat"), 1 << 20);
        const json::Value message = std::string(900'000, 'x');
        co_await program.send(message);
        CHECK(co_await program.receive() == message);
    });
}

TEST_CASE("lines that arrive while nobody reads them are kept in order") {
    run([]() -> Task<void> {
        // `seq` writes about 289 KB before `cat` reads anything, so `send` has to take output
        // while it waits.
        auto program = co_await JsonLines::start(shell("seq 50000; cat > /dev/null"));
        co_await program.send(std::string(1 << 20, 'x'));
        for (int i = 1; i <= 50000; ++i) REQUIRE(co_await program.receive() == json::Value(i));
    });
}

TEST_CASE("a line that is too long counts as the end of the program") {
    run([]() -> Task<void> {
        // The output never contains a line end, so only the limit can end the wait.
        auto program = co_await JsonLines::start(shell("yes | tr -d '\\n'"), 100'000);
        CHECK_THROWS_AS(co_await program.receive(), ProgramEnded);
    });
}

TEST_CASE("the program and what it has started end with the conversation") {
    const auto started = run([]() -> Task<pid_t> {
        auto program = co_await JsonLines::start(shell("sleep 60 & echo $!; wait"));
        const auto id = co_await program.receive();
        co_return static_cast<pid_t>(*id.integer());
    });
    const auto runs = [&] {
        const auto status = files::read_if_exists(fmt::format("/proc/{}/stat", started));
        // A zombie, state Z, has ended and only waits to be reaped.
        return status && !status->contains(") Z ");
    };
    CHECK(eventually([&] { return !runs(); }));
}
