/*
 * Runs real shell commands to check how programs are started, read, limited in time and ended.
 * Several scripts print the id of a background process, which the test then looks up in /proc to
 * see whether it has outlived its parent. Waiting for such an end goes through `gone_soon`,
 * because signals take effect with a delay.
 */
#include "base/process.h"

#include <doctest/doctest.h>
#include <signal.h>

#include "support/patience.h"
#include "support/test_home.h"

using namespace korvel;
using namespace std::chrono_literals;
using process::Child;
using process::Stdio;

namespace {

process::Command shell(const std::string& script) {
    return {.program = "sh", .arguments = {"-c", script}};
}

// Returns whether the process runs. A zombie ("Z") has ended, though it is still listed.
bool runs(pid_t id) {
    const auto status = files::read_if_exists(fmt::format("/proc/{}/stat", id));
    // The state follows the program's name, which is in parentheses. A missing file means that the
    // process is gone.
    return status && !status->contains(") Z ");
}

bool gone_soon(pid_t id) {
    return eventually([&] { return !runs(id); });
}

std::string read_line(const Descriptor& pipe) {
    std::string line;
    // Also stops at the end of the stream, so an empty result can mean that the other side has
    // closed the pipe.
    for (char c; read(pipe.number(), &c, 1) == 1 && c != '\n';) line += c;
    return line;
}

}  // namespace

TEST_CASE("a program runs with its arguments, folder and environment") {
    TestHome home;
    home.set("KORVEL_KEPT", "kept");
    home.set("KORVEL_DROPPED", "dropped");
    auto command =
        shell("echo \"$1 $KORVEL_KEPT $KORVEL_DROPPED $KORVEL_NEW\"; pwd; echo no >&2; exit 3");
    // After the script, `sh -c` takes the first argument as $0, so "a  b" becomes $1. Its two
    // spaces show that it stays one argument.
    command.arguments.insert(command.arguments.end(), {"sh", "a  b"});
    command.environment = {{"KORVEL_DROPPED", std::nullopt}, {"KORVEL_NEW", "new"}};
    command.folder = home.path();

    const auto result = process::run(command, patience);
    CHECK(result.output == fmt::format("a  b kept  new\n{}\n", home.path().native()));
    CHECK(result.errors == "no\n");
    CHECK(result.exit.status == 3);
    CHECK_FALSE(result.timed_out);
    CHECK_THROWS_WITH(process::run({.program = "no-such-program"}, patience), "文件或文件夹不存在");
}

TEST_CASE("a program inherits no open file except its three streams") {
    // `dup` leaves out the close-on-exec flag, so the child would inherit this descriptor if
    // nothing closed it.
    const Descriptor inherited(dup(STDERR_FILENO));
    CHECK(process::run(shell(fmt::format("ls /proc/$$/fd/{}", inherited.number())), patience)
              .output == "");
}

TEST_CASE("output beyond the limit is dropped, and full pipes block nothing") {
    // 300,000 bytes are more than a pipe usually holds, so the script reaches its end only if
    // reading goes on beyond the limit.
    const auto result = process::run(
        shell("head -c 300000 /dev/zero >&2; head -c 300000 /dev/zero; echo end"), patience, 1'000);
    CHECK(result.exit.succeeded());
    CHECK(result.output.size() == 1'000);
    CHECK(result.errors.size() == 1'000);
}

TEST_CASE("processes that a program has left running don't delay its result") {
    // `sleep` keeps the output pipe open for longer than the time limit, so waiting for the pipe's
    // end would fail here.
    const auto result = process::run(shell("sleep 30 & echo $!"), 20s);
    const auto left = std::stoi(result.output);
    CHECK(runs(left));
    kill(left, SIGKILL);
}

TEST_CASE("at the time limit a program ends with all that it has started") {
    process::Result result;
    // A short limit may end the shell before it has printed the id, so the limit doubles until a
    // whole line has arrived.
    for (auto limit = 200ms; !result.output.contains('\n'); limit *= 2) {
        // `sleep` inherits the ignored SIGTERM, so only SIGKILL ends it. `yes` keeps the output
        // full until the limit.
        result = process::run(shell("trap '' TERM; sleep 60 & echo $!; yes"), limit);
    }
    CHECK(result.timed_out);
    CHECK_FALSE(result.exit.status);
    CHECK(gone_soon(std::stoi(result.output)));
}

TEST_CASE("a child's whole group ends with its owner, also after the child itself has ended") {
    pid_t started = 0;
    {
        const Child child(shell("sleep 60 & echo $!"), Stdio::null, Stdio::pipe, Stdio::null);
        started = std::stoi(read_line(child.output));
        while (!child.has_ended()) std::this_thread::sleep_for(1ms);
        // The ended shell is still listed because `has_ended` doesn't reap it. That keeps the
        // group's id reserved for the destructor.
        CHECK(files::is_folder(fmt::format("/proc/{}", child.id())));
        CHECK(runs(started));
    }
    CHECK(gone_soon(started));
}

TEST_CASE("a child answers through its pipes until its time is over") {
    Child child({.program = "cat"}, Stdio::pipe, Stdio::pipe, Stdio::null);
    CHECK(write(child.input.number(), "hello\n", 6) == 6);
    CHECK(read_line(child.output) == "hello");

    child.stop_after(50ms);
    // Our end of the input is still open, so `cat` wouldn't end by itself: the empty line comes
    // from the watchdog ending it.
    CHECK(read_line(child.output) == "");
    CHECK_FALSE(child.wait().succeeded());
}

TEST_CASE("a child that ends in time is not touched by its watchdog") {
    Child child(shell("exit 0"), Stdio::null, Stdio::null, Stdio::null);
    child.stop_after(1h);
    // `wait` must wake and join the watchdog, or this would take an hour.
    CHECK(child.wait().succeeded());
}
