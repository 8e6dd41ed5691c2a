#include <sys/stat.h>

#include <csignal>

#include "application/application.h"
#include "application/features.h"
#include "base/log.h"
#include "base/open_files.h"
#include "commands/desktop/tray/tray.h"
#include "commands/pet/desktop_pet/desktop_pet.h"

namespace desktop_lib {

using namespace std::chrono_literals;

namespace {

// Prepares the process, then runs the start step of each feature. If a step throws a Failure, the
// program ends. Only the step that shows the tray icon may throw one.
void set_up(App& app, const std::vector<std::string>& arguments) {
    // Ignore SIGPIPE, because the reader of our standard error, or a program that we write to, may
    // end before us.
    std::signal(SIGPIPE, SIG_IGN);
    // Allow the process to open more files, because each request through the local proxy needs two
    // connections, and the system counts each connection as an open file.
    open_files::raise_limit();
    // Don't let other users change the files that Korvel creates, even if the user's umask allows
    // it. This also protects the files of programs that Korvel starts, such as Codex's installer.
    umask(umask(077) | S_IWOTH);
    try {
        for (const auto& step : start_steps()) step.run(app);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("Failed to setup app: error encountered during setup hook: {}",
                                  failure.message()));
    }
    if (std::ranges::count(arguments, "--autostart") > 0) {
        if (auto* main = app.shell().window("main")) main->hide();
    }
}

void shut_down(App& app) {
    for (const auto& step : exit_steps()) {
        try {
            step.run(app);
        } catch (const std::exception& error) {
            log_line("[exit] {}: {}", step.feature, error.what());
        }
    }
    app.background().stop(2s);
}

void close_window(App& app, const std::string& label) {
    if (auto* window = app.shell().window(label)) window->hide();
    commands::desktop_pet::on_close_requested(app, label);
}

}  // namespace

shell::Handlers application_handlers(App& app, std::vector<std::string> arguments) {
    return {
        .set_up = [&app, arguments = std::move(arguments)] { set_up(app, arguments); },
        .command = [&app](shell::Call call) { return all_commands().call(app, std::move(call)); },
        .page_event =
            [&app](const std::string& event, const json::Value&) {
                if (event == "korvel://show-main-window") show_main_window(app);
            },
        .close_requested = [&app](const std::string& window) { close_window(app, window); },
        .moved =
            [&app](const std::string& window, shell::Position position) {
                commands::desktop_pet::on_moved(app, window, position);
            },
        .screen_changed = [&app] { commands::desktop_pet::on_monitors_changed(app); },
        .tray_item_chosen =
            [&app](const std::string& item) { commands::tray::handle_tray_menu_event(app, item); },
        .started_again = [&app] { show_main_window(app); },
        .exiting = [&app] { shut_down(app); },
    };
}

}  // namespace desktop_lib
