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

// The user's home folder, and the application's own folders.
struct Folders {
    std::filesystem::path home, data, cache, logs;
};
// Throws a Failure if the user has no home folder.
Folders application_folders();

// The name of an event that pages can listen to, and the type of its data: `Event<ProxyEvent>`, or
// `Event<>` for an event without data. Register each event with `Commands::event`, so that the
// build includes it in the page's TypeScript types.
template <class Payload = void>
struct Event {
    std::string_view name;
};

// The running application as the features see it: its folders, its windows, its events. The process
// has only one. Callable from any thread.
class App {
 public:
    App(shell::Shell& shell, Folders folders) : shell_(shell), folders_(std::move(folders)) {}

    const Folders& folders() const { return folders_; }
    shell::Shell& shell() { return shell_; }
    // Runs the job on the window's thread and returns its result, or throws what the job throws.
    // Blocks, so call it only from other threads that may wait.
    template <class Job>
    auto on_window_thread(Job job) {
        std::packaged_task<std::invoke_result_t<Job>()> task(std::move(job));
        auto result = task.get_future();
        shell_.post(std::move(task));
        return result.get();
    }

    // Owns tasks that nobody waits for, and stops them when the application exits.
    BackgroundTasks& background() { return background_; }

    // Sends an event to the pages of all windows, or of one window. Never waits.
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

// Brings the main window to the front. Call it on the window's thread.
void show_main_window(App& app);

}  // namespace desktop_lib
