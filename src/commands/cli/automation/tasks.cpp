#include "commands/cli/automation/tasks.h"

#include <pthread.h>
#include <unistd.h>

#include <thread>

#include "base/crypto.h"
#include "commands/cli/client/endpoint.h"
#include "commands/cli/process_watcher.h"

namespace desktop_lib::commands::automation {

using automation_process::Watcher;

namespace {

constexpr auto method = "codex.task";
constexpr std::size_t most_tasks = 32;
constexpr std::size_t longest_path = 4096;
constexpr std::chrono::milliseconds look_around(250);

TaskInfo read_task(const json::Value& value) {
    using namespace automation_cli;
    try {
        auto task = json::decode<TaskInfo>(value);
        if (task.pid != 0 && task.pid != static_cast<std::uint32_t>(getpid()) &&
            task.cwd.size() <= longest_path && task.cwd.starts_with('/') &&
            (task.command == other_codex_command ||
             std::ranges::count(logged_codex_commands, task.command) > 0)) {
            return task;
        }
    } catch (const json::DecodeError&) {
    }
    throw Failure("任务信息无效");
}

Watcher watch_process(std::uint32_t pid) {
    try {
        return Watcher(static_cast<pid_t>(pid));
    } catch (const SystemFailure& failure) {
        log_line("[desktop-cli] process watch failed: {}", failure.message());
        throw Failure("无法记录任务状态，请重新执行本次启动。");
    }
}

bool is_tracked(Control& control, const std::string& id) {
    return control.tasks.with([&](const auto& tasks) { return tasks.contains(id); });
}

// Waits until this run of Codex has ended. Returns "exited", or "unknown" if the end couldn't be
// observed.
std::string watch(Control& control, const std::string& id, Watcher watcher) {
    try {
        while (control.open && is_tracked(control, id)) {
            switch (watcher.wait(look_around)) {
                case Watcher::Event::ended:
                    return "exited";
                case Watcher::Event::new_program:
                    mark_running(control, id);
                    break;
                case Watcher::Event::nothing:
                    break;
            }
        }
    } catch (const Failure& failure) {
        log_line("[desktop-cli] process observation failed: {}", failure.message());
    }
    return "unknown";
}

}  // namespace

std::string start_task(const std::shared_ptr<Control>& control, const json::Value& params) {
    const auto task = read_task(params);
    const auto id = crypto::new_uuid();
    auto watcher = control->tasks.with([&](auto& tasks) {
        if (!control->open) throw Failure("本机访问已关闭");
        const bool is_known = std::ranges::any_of(
            tasks, [&](const auto& entry) { return entry.second.pid == task.pid; });
        if (tasks.size() >= most_tasks || is_known) {
            throw Failure("正在记录其他 CLI 任务，请稍后重试");
        }
        auto watcher = watch_process(task.pid);
        tasks.emplace(id, task);
        record_entry(*control, id, method, "starting", task);
        return watcher;
    });

    try {
        std::thread thread([control, id, watcher = std::move(watcher)]() mutable {
            finish_task(*control, id, watch(*control, id, std::move(watcher)));
        });
        pthread_setname_np(thread.native_handle(), "desktop-cli-tas");
        thread.detach();
    } catch (const std::system_error& error) {
        finish_task(*control, id, "failed");
        with_general_error([&] { throw Failure(error.what()); });
    }
    return id;
}

void mark_running(Control& control, const std::string& id) {
    control.tasks.with([&](const auto& tasks) {
        const auto task = tasks.find(id);
        if (task != tasks.end()) record_entry(control, id, method, "running", task->second);
    });
}

void finish_task(Control& control, const std::string& id, const std::string& status,
                 std::optional<std::int32_t> exit_code) {
    control.tasks.with([&](auto& tasks) {
        const auto task = tasks.extract(id);
        if (task) record_entry(control, id, method, status, task.mapped(), exit_code);
    });
}

void give_up_tasks(Control& control) {
    const auto tasks = control.tasks.copy();
    for (const auto& [id, task] : tasks) finish_task(control, id, "unknown");
}

}  // namespace desktop_lib::commands::automation
