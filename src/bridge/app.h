#pragma once

#include <filesystem>
#include <future>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/records.h"
#include "net/background_tasks.h"
#include "shell/shell.h"

namespace desktop_lib {

// The application's own folders. The modes without a window use the same ones.
struct Folders {
    std::filesystem::path home, data, cache, logs;
};
// Throws a Failure when there is no home folder.
Folders application_folders();

// A named event that pages listen to, with what it carries: `Event<ProxyEvent>`, `Event<>` for
// none. Every event is registered with the commands of its feature, so that the page knows its
// form.
template <class Payload = void>
struct Event {
    std::string_view name;
};

// The running application as the features see it: its folders, its windows, its events. One for the
// whole process. Callable from any thread.
class App {
 public:
    App(shell::Shell& shell, Folders folders) : shell_(shell), folders_(std::move(folders)) {}

    const Folders& folders() const { return folders_; }
    shell::Shell& shell() { return shell_; }
    // Runs the job on the window's thread and gives its result, or throws what it throws. For other
    // threads that may wait.
    template <class Job>
    auto on_window_thread(Job job) {
        std::packaged_task<std::invoke_result_t<Job>()> task(std::move(job));
        auto result = task.get_future();
        shell_.post(std::move(task));
        return result.get();
    }

    // For tasks that nobody waits for. They end before the application does.
    BackgroundTasks& background() { return background_; }

    // Sends an event to all windows, or to one. Never waits.
    template <class Payload>
    void emit(Event<Payload> event, const std::type_identity_t<Payload>& payload,
              std::optional<std::string> window = std::nullopt) {
        shell_.emit(event.name, json::to_text(payload), std::move(window));
    }
    void emit(Event<> event, std::optional<std::string> window = std::nullopt) {
        shell_.emit(event.name, "null", std::move(window));
    }

 private:
    shell::Shell& shell_;
    const Folders folders_;
    BackgroundTasks background_;
};

// Brings the main window to the front. On the window's thread.
void show_main_window(App& app);

}  // namespace desktop_lib
