// The whole application without a window, driven by JSON lines on standard input and output:
//
//     → {"id":1,"command":"network_route_snapshot","args":{},"window":"main"}
//     ← {"id":1,"result":{…}}    or    {"id":1,"error":"…"}
//     ← {"event":"network-proxy-changed","payload":{…},"window":null}
//
// Some requests play the user. Their result is null:
// {"id":2,"user":"close_window","window":"main"},
// {"id":3,"user":"choose_tray_item","item":"tray_show"}, {"id":4,"user":"start_again"},
// {"id":5,"user":"put_panel","height":40} for a desktop panel at the lower edge of the screen, and
// {"id":6,"user":"answer","button":0}, which answers all later questions.
//
// At the end of the input, the application quits as soon as every call has its answer.
#include <unistd.h>

#include <condition_variable>
#include <iostream>

#include "application/application.h"
#include "base/program.h"
#include "shell/headless/headless_shell.h"

using namespace desktop_lib;

namespace {

// Writes lines to standard output on a thread of its own, so that no other thread has to wait until
// the test has read them.
class Output {
 public:
    void print(std::string_view line) {
        bool first;
        {
            const std::scoped_lock lock(mutex_);
            first = waiting_.empty();
            waiting_ += line;
        }
        if (first) filled_.notify_one();
    }
    void flush() {
        std::unique_lock lock(mutex_);
        written_.wait(lock, [this] { return waiting_.empty() && !writing_; });
    }

 private:
    void write_lines() {
        std::string lines;
        std::unique_lock lock(mutex_);
        while (true) {
            filled_.wait(lock, [this] { return !waiting_.empty(); });
            lines.clear();
            std::swap(lines, waiting_);
            writing_ = true;
            lock.unlock();
            std::fwrite(lines.data(), 1, lines.size(), stdout);
            std::fflush(stdout);
            lock.lock();
            writing_ = false;
            written_.notify_all();
            // Pause, so that the next write contains all events of this millisecond.
            lock.unlock();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            lock.lock();
        }
    }

    std::mutex mutex_;
    std::condition_variable filled_, written_;
    std::string waiting_;
    bool writing_ = false;
    std::jthread writer_{[this] { write_lines(); }};
};

// Never destroyed, because its thread runs until the process ends.
Output& output() {
    static auto& output = *new Output;
    return output;
}

void print_line(const json::Object& line) {
    output().print(json::write(line) + "\n");
}

void print_event(std::string_view event, const std::string& payload,
                 const std::optional<std::string>& window) {
    output().print(fmt::format("{{\"event\":{},\"payload\":{},\"window\":{}}}\n",
                               json::quoted(event), payload, json::to_text(window)));
}

// How many calls have no answer yet.
std::atomic<int> unanswered = 0;

void print_answer(json::Object line) {
    print_line(std::move(line));
    --unanswered;
    unanswered.notify_all();
}

shell::Call read_call(const json::Value& line) {
    const auto id = line["id"];
    const auto* window = line["window"].string();
    const auto* name = line["command"].string();
    const auto& arguments = line["args"];
    return {
        .window = window ? *window : "main",
        .name = name ? *name : "",
        .arguments = arguments.is_null() ? json::Value(json::Object()) : arguments,
        .resolve =
            [id](std::string text) { print_answer({{"id", id}, {"result", json::parse(text)}}); },
        .reject = [id](const json::Value& why) { print_answer({{"id", id}, {"error", why}}); },
    };
}

void act_as_user(shell::HeadlessShell& shell, const json::Value& line) {
    const auto text = [&](std::string_view key) {
        const auto* value = line[key].string();
        return value ? *value : "";
    };
    const auto action = text("user");
    if (action == "close_window") shell.close_window(text("window"));
    if (action == "choose_tray_item") shell.choose_tray_item(text("item"));
    if (action == "start_again") shell.start_again();
    if (action == "put_panel") shell.put_panel(line["height"].unsigned_integer().value_or(0));
    if (action == "answer") {
        shell.on_question(
            [button = line["button"].unsigned_integer()](const auto&) { return button; });
    }
    print_answer({{"id", line["id"]}, {"result", nullptr}});
}

void read_calls(shell::HeadlessShell& shell) {
    std::string line;
    // Separate std::cin from C's stdin. Otherwise, std::cin reads each character separately, which
    // is slow for long lines.
    std::ios::sync_with_stdio(false);
    while (std::getline(std::cin, line)) {
        if (const auto call = json::try_parse(line)) {
            ++unanswered;
            if ((*call)["user"].is_null()) {
                shell.call(read_call(*call));
            } else {
                shell.post([&shell, line = *call] { act_as_user(shell, line); });
            }
        } else {
            print_line({{"error", "this line is no JSON"}});
        }
    }
    while (const int waiting = unanswered) unanswered.wait(waiting);
    shell.exit(0);
}

}  // namespace

int main(int count, char** arguments) {
    act_as_program(program_path().parent_path() / "korvel");
    const auto folders = application_folders();
    shell::HeadlessShell shell(application_context(folders), print_event);
    App app(shell, folders);
    std::thread(read_calls, std::ref(shell)).detach();
    int status = 101;
    try {
        status = shell.run(application_handlers(app, {arguments, arguments + count}));
    } catch (const Failure& failure) {
        fmt::print(stderr, "{}\n", failure.message());
    }
    // End without destroying any object, because background tasks may still use them.
    output().flush();
    _exit(status);
}
