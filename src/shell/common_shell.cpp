#include "shell/common_shell.h"

#include <unistd.h>

#include <cstdio>

#include "base/log.h"
#include "shell/grants.h"

namespace korvel::shell {

namespace {

// When the program exits, it waits at most this long for calls that pages have already made. Such a
// call may take some seconds, for example while a database is busy.
constexpr auto patience = std::chrono::seconds(15);

}  // namespace

int CommonShell::run(Handlers handlers) {
    handlers_ = std::move(handlers);
    loop_.run([this] {
        create_window(application_.main_window);
        if (handlers_.set_up) handlers_.set_up();
    });
    if (handlers_.exiting) handlers_.exiting();
    if (restarting_) start_anew();
    return exit_status_.value_or(0);
}

void CommonShell::exit(int status) {
    post([this, status] {
        if (exit_status_) return;
        exit_status_ = status;
        leave_desktop();
        // Quit only after the calls that pages have already made, so that they still take effect.
        calls_.on_window_thread([this] { loop_.quit(); });
        loop_.post_after(patience, [this] {
            log_line("[shell] the end cuts off a call of a page");
            loop_.quit();
        });
    });
}

void CommonShell::restart() {
    post([this] { restarting_ = true; });
    exit(0);
}

void CommonShell::end_at_once() {
    // Clear the handler before calling it, so that it runs only once if this function is called
    // again meanwhile.
    if (const auto end = std::exchange(handlers_.exiting, nullptr)) end();
    std::fflush(nullptr);
    _exit(exit_status_.value_or(0));
}

void CommonShell::post(std::move_only_function<void()> job) {
    loop_.post(std::move(job));
}

void CommonShell::serve(Call call) {
    if (exit_status_) return;
    if (call.name.starts_with(operation_start)) return operations_.run(call);

    const auto name = call.name;
    const auto reject = call.reject;
    if (handlers_.command && handlers_.command(std::move(call))) return;
    reject(fmt::format("Command {} not found", name));
}

}  // namespace korvel::shell
