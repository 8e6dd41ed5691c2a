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

// A running program that speaks JSON in lines: one value a line, in both directions. It ends with
// this object, and so does all that it has started.
//
//     auto codex = co_await JsonLines::start({codex_path, {"app-server"}});
//     const auto answer = co_await within(30s, codex.ask(1, "model/list", {{"limit", 10}}));
//     if (!answer) throw Failure("…");  // took too long
//
// Used by the task that has started it, and by those beside it (Together, within).
class JsonLines {
 public:
    // A program that can't be started is a SystemFailure. One that sends a longer line is ended.
    static Task<JsonLines> start(process::Command command, std::size_t longest_line = 64 << 20);
    JsonLines(JsonLines&&) noexcept;
    JsonLines& operator=(JsonLines&&) noexcept;
    ~JsonLines();

    // Returns when the program's pipe has taken the message. Throws ProgramEnded.
    Task<void> send(json::Value message);

    // The next message; lines that are no JSON are passed over. Throws ProgramEnded after the last.
    // Nothing is lost when the waiting is ended early.
    Task<json::Value> receive();

    // Sends {"id", "method", "params"} and gives the whole answer, with its "result" or "error".
    // What comes before the answer is passed over: who wants the program's notifications or its own
    // requests uses `send` and `receive`.
    Task<json::Value> ask(json::Value id, std::string method, json::Object parameters);

    // The end of what the program has written to its standard error until now.
    std::string errors() const;

    // Ends the program. One that had ended by itself tells how.
    Task<process::Exit> stop();

 private:
    struct State;
    explicit JsonLines(std::shared_ptr<State> state);

    std::shared_ptr<State> state_;
};

}  // namespace korvel
