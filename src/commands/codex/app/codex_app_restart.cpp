#include "commands/codex/app/codex_app_restart.h"

#include <signal.h>
#include <sys/syscall.h>

#include "base/descriptor.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/processes.h"
#include "commands/codex/app/codex_app.h"

namespace desktop_lib::commands::codex_app_restart {

using std::filesystem::path;
using namespace std::chrono_literals;

namespace {

constexpr auto look_every = 400ms;
constexpr auto time_to_quit = 8s;
constexpr auto time_to_start = 20s;

bool wait_until(std::chrono::milliseconds limit, const std::function<bool()>& condition) {
    const auto end = std::chrono::steady_clock::now() + limit;
    while (!condition()) {
        if (std::chrono::steady_clock::now() >= end) return false;
        std::this_thread::sleep_for(look_every);
    }
    return true;
}

// Asks a process to quit if it belongs to Codex's desktop application, which is in `folder`. Uses a
// descriptor instead of the process id, because the system may give the id to another process once
// this one has ended.
void ask_to_quit(int id, const path& folder) {
    const Descriptor process(static_cast<int>(syscall(SYS_pidfd_open, id, 0)));
    if (!process || !paths::is_inside(processes::program_of(id), folder)) return;
    if (syscall(SYS_pidfd_send_signal, process.number(), SIGTERM, nullptr, 0) != 0 &&
        errno != ESRCH) {
        throw SystemFailure(errno);
    }
}

}  // namespace

RestartOutcome restart_codex_app(const path& bundle) {
    static std::mutex running;
    const std::unique_lock lock(running, std::try_to_lock);
    if (!lock) throw Failure("应用正在重启，请稍后重新检查");

    const auto folder = paths::canonical(bundle);
    const auto before = codex_app::running_processes(bundle);
    for (const auto& process : before) ask_to_quit(process.id, folder);
    if (!wait_until(time_to_quit, [&] { return codex_app::running_processes(bundle).empty(); })) {
        return {.detail = "ChatGPT 尚未退出，请重新检查状态后再尝试重启。"};
    }

    const bool killed = !before.empty();
    try {
        codex_app::open(bundle);
    } catch (const Failure& failure) {
        log_line("[codex-restart] {}", failure.message());
        return {.killed = killed, .detail = "尚未重新打开 ChatGPT，请再次尝试重启。"};
    }

    const auto ready = [&] {
        const auto processes = codex_app::running_processes(bundle);
        return std::ranges::any_of(processes, &codex_app::AppProcess::is_app_server);
    };
    if (!wait_until(time_to_start, ready)) {
        return {.killed = killed,
                .detail = "尚未确认 ChatGPT 已恢复，请重新检查状态或再次尝试重启。"};
    }
    return {.killed = killed, .reconnected = true, .detail = "已重新打开电脑上的 ChatGPT。"};
}

}  // namespace desktop_lib::commands::codex_app_restart
