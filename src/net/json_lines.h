#pragma once

#include <memory>
#include <string>

#include "base/json/json.h"
#include "base/process.h"
#include "net/runtime.h"

namespace korvel {

// The program that we talk to has closed its output or its input.
class ProgramEnded : public Failure {
 public:
    ProgramEnded() : Failure("the program has ended") {}
};

// A running program with which we exchange JSON, one value a line. The destructor ends the program
// and all that it has started.
//
//     auto codex = co_await JsonLines::start({codex_path, {"app-server"}});
//     const auto response = co_await within(30s, codex.ask(1, "model/list", {{"limit", 10}}));
//     if (!response) throw Failure("…");  // took too long
//
// Used only by the task that has started it, and by its concurrent tasks (TaskGroup, within).
class JsonLines {
 public:
    // Throws a SystemFailure if the program can't be started. If the program sends a line longer
    // than `longest_line`, the functions below throw ProgramEnded.
    static Task<JsonLines> start(process::Command command, std::size_t longest_line = 64 << 20);
    JsonLines(JsonLines&&) noexcept;
    JsonLines& operator=(JsonLines&&) noexcept;
    ~JsonLines();

    // Returns when the program's pipe has taken the message. Throws ProgramEnded.
    Task<void> send(json::Value message);

    // Returns the next message. Skips lines that aren't JSON. Throws ProgramEnded after the last
    // message. If the waiting task is stopped, no message is lost.
    Task<json::Value> receive();

    // Sends {"id", "method", "params"} and returns the whole response, with its "result" or
    // "error". Messages that come before the response are dropped: use `send` and `receive` to see
    // the program's notifications and its own requests.
    Task<json::Value> ask(json::Value id, std::string method, json::Object parameters);

    // Returns the last 16 KB of what the program has written to its standard error.
    std::string errors() const;

    // Ends the program. If it had already ended by itself, the result says how.
    Task<process::Exit> stop();

 private:
    struct State;
    explicit JsonLines(std::shared_ptr<State> state);

    std::shared_ptr<State> state_;
};

}  // namespace korvel
