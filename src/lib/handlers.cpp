#include "commands/codex/relay_config.h"
#include "commands/codex_http_proxy/server.h"
#include "commands/local_notify.h"
#include "commands/network_proxy/network_proxy.h"
#include "commands/network_route/network_route.h"
#include "commands/power.h"
#include "commands/provider_oauth/provider_oauth.h"
#include "commands/tray/tray.h"
#include "lib/application.h"
#include "lib/commands.h"
#include "lib/setup_tray.h"

namespace desktop_lib {

namespace {

// Starts the background services, each after the one before. Only the tray's failure ends the
// program.
void set_up(App& app, const std::vector<std::string>& arguments) {
    commands::network_route::initialize();
    commands::network_proxy::initialize();
    commands::provider_oauth::start(app);
    commands::local_notify::initialize_notifications(app);
    // Not built yet, its place is here: the clean-up of the system's proxy.
    std::thread(commands::codex::retire_stale_top_keys_on_startup, std::ref(app)).detach();

    try {
        commands::tray::apply_tray_snapshot(
            app, commands::tray::TrayState::shared().change([](auto& snapshot) {
                snapshot.service_active = commands::codex::relay_currently_applied();
            }));
    } catch (const Failure& failure) {
        throw Failure(fmt::format("Failed to setup app: error encountered during setup hook: {}",
                                  failure.message()));
    }

    // Not built yet, their place is here, in this order: command-line bridge, presence,
    // announcements, rollout watcher and pet.

    if (std::ranges::count(arguments, "--autostart") > 0) {
        if (auto* main = app.shell().window("main")) main->hide();
    }
}

void whatever_happens(const std::function<void()>& stop) {
    try {
        stop();
    } catch (const std::exception&) {
        // Who stops something tells by itself what went wrong.
    }
}

// Stops what must not outlive the program, strictly in this order, each whatever the others did.
void shut_down(App& app) {
    // Not built yet, their place is here, in this order: command-line bridge, forward proxy, Codex
    // app-server and runners.

    whatever_happens(commands::codex_http_proxy::stop_codex_proxy);
    whatever_happens([] { commands::power::imp::set(false, false); });

    // Not built yet, its place is here: the chat transfer.

    whatever_happens([&] { commands::provider_oauth::stop(app); });
}

void close_window(App& app, const std::string& label) {
    if (auto* window = app.shell().window(label)) window->hide();
}

}  // namespace

shell::Handlers application_handlers(App& app, std::vector<std::string> arguments) {
    return {
        .set_up = [&app, arguments = std::move(arguments)] { set_up(app, arguments); },
        .command = [&app](shell::Call call) { return all_commands().call(app, std::move(call)); },
        .close_requested = [&app](const std::string& window) { close_window(app, window); },
        .tray_item_chosen =
            [&app](const std::string& item) { commands::tray::handle_tray_menu_event(app, item); },
        .started_again = [&app] { setup_tray::show_main_window(app); },
        .exiting = [&app] { shut_down(app); },
    };
}

}  // namespace desktop_lib
