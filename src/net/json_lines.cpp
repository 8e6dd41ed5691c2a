#include "net/json_lines.h"

#include <boost/asio/posix/stream_descriptor.hpp>

#include "net/asio_wait.h"

namespace korvel {

namespace asio = boost::asio;
using Pipe = asio::posix::stream_descriptor;
using boost::system::error_code;

namespace {

constexpr std::size_t kept_errors = 16 << 10;

Pipe pipe_on(Worker& worker, Descriptor& end) {
    Pipe pipe(worker.io(), end.release());
    pipe.non_blocking(true);
    return pipe;
}

// Waits until the pipe can be read or written, but leaves reading and writing to the caller. If
// Asio read from the pipe, the data could be lost when the task is stopped.
Task<void> ready(Pipe& pipe, Pipe::wait_type kind) {
    co_await asio_wait([&](auto done) { pipe.async_wait(kind, std::move(done)); });
}

}  // namespace

// Used only on the worker of the task that has started the program.
struct JsonLines::State : std::enable_shared_from_this<State> {
    State(Worker& worker, process::Child child, std::size_t longest_line)
        : worker(worker),
          program(std::move(child)),
          input(pipe_on(worker, program.input)),
          output(pipe_on(worker, program.output)),
          errors(pipe_on(worker, program.errors)),
          longest_line(longest_line) {}

    // Reads standard error until it closes, because a program stops when its pipe is full.
    void keep_errors() {
        errors.async_wait(Pipe::wait_read, [state = shared_from_this()](error_code error) {
            std::array<char, 4096> block;
            const auto size = error ? 0 : state->errors.read_some(asio::buffer(block), error);
            if (error && error != asio::error::would_block) return;
            auto& kept = state->last_errors;
            kept.append(block.data(), size);
            if (kept.size() > kept_errors) kept.erase(0, kept.size() - kept_errors);
            state->keep_errors();
        });
    }

    // Returns the next complete line, if there is one.
    std::optional<std::string> take_line() {
        const auto end = received.find('\n', searched);
        searched = end == std::string::npos ? received.size() : end + 1;
        if (end == std::string::npos) return std::nullopt;
        auto line = received.substr(taken, end - taken);
        taken = end + 1;
        return line;
    }

    void read_more() {
        searched -= taken;
        received.erase(0, std::exchange(taken, 0));
        std::array<char, 64 << 10> block;
        error_code error;
        const auto size = output.read_some(asio::buffer(block), error);
        if (error == asio::error::would_block) return;
        if (error || received.size() + size > longest_line) throw ProgramEnded();
        received.append(block.data(), size);
    }

    void close() {
        error_code ignored;
        for (auto* pipe : {&input, &output, &errors}) pipe->close(ignored);
    }

    Worker& worker;
    process::Child program;
    Pipe input, output, errors;
    const std::size_t longest_line;

    std::string unsent;
    // Lines before `taken` have been returned. Between `taken` and `searched`, no line ends.
    std::string received;
    std::size_t taken = 0, searched = 0;
    std::string last_errors;
};

Task<JsonLines> JsonLines::start(process::Command command, std::size_t longest_line) {
    using process::Stdio;
    auto program = co_await blocking(
        [&] { return process::Child(command, Stdio::pipe, Stdio::pipe, Stdio::pipe); });
    auto& worker = (co_await this_task()).worker;
    auto state = std::make_shared<State>(worker, std::move(program), longest_line);
    state->keep_errors();
    co_return JsonLines(std::move(state));
}

JsonLines::JsonLines(std::shared_ptr<State> state) : state_(std::move(state)) {}
JsonLines::JsonLines(JsonLines&&) noexcept = default;
JsonLines& JsonLines::operator=(JsonLines&& other) noexcept {
    std::swap(state_, other.state_);
    return *this;
}

JsonLines::~JsonLines() {
    if (!state_) return;
    state_->close();
    state_->program.kill();
    // Destroying `program` waits until the process is gone, so leave that to another thread.
    try {
        task_detail::run_blocking([program = std::move(state_->program)] {}, state_->worker, [] {});
    } catch (const std::system_error&) {
        // No other thread is available, so `program` was destroyed on this one.
    }
}

std::string JsonLines::errors() const {
    return state_->last_errors;
}

Task<process::Exit> JsonLines::stop() {
    state_->close();
    co_return co_await blocking([&] { return state_->program.stop(); });
}

Task<void> JsonLines::send(json::Value message) {
    auto& state = *state_;
    state.unsent += json::write(message) + "\n";
    // If an earlier `send` was stopped in the middle of a line, `unsent` begins with the rest of
    // that line. Send it first, so that the program never gets half a line.
    while (!state.unsent.empty()) {
        error_code error;
        const auto size = state.input.write_some(asio::buffer(state.unsent), error);
        if (error && error != asio::error::would_block) throw ProgramEnded();
        state.unsent.erase(0, size);
        if (!error) continue;
        // Some programs read more input only after we have taken their output. So read their output
        // while waiting to send.
        const auto first = co_await first_of(ready(state.input, Pipe::wait_write),
                                             ready(state.output, Pipe::wait_read));
        if (first.index() == 1) state.read_more();
    }
}

Task<json::Value> JsonLines::receive() {
    auto& state = *state_;
    while (true) {
        while (const auto line = state.take_line()) {
            if (auto message = json::try_parse(*line)) co_return std::move(*message);
        }
        co_await ready(state.output, Pipe::wait_read);
        state.read_more();
    }
}

Task<json::Value> JsonLines::ask(json::Value id, std::string method, json::Object parameters) {
    co_await send(json::Object{{"id", id}, {"method", method}, {"params", std::move(parameters)}});
    while (true) {
        auto message = co_await receive();
        // The program's own requests may have the same id as ours, but they also have a "method".
        if (message["id"] == id && message["method"].is_null()) co_return message;
    }
}

}  // namespace korvel
