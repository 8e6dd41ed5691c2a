#include "commands/workbuddy/workbuddy.h"

#include "commands/workbuddy/integration.h"
#include "commands/workbuddy/listener.h"
#include "commands/workbuddy/probe.h"
#include "net/held_ports.h"
#include "net/runtime.h"

namespace desktop_lib::commands::workbuddy {

namespace {

bool serves(const Settings& settings, const std::string& owner) {
    const auto* account = settings.account_of(owner);
    const auto ledger = account ? ledger_at(account->directory) : std::nullopt;
    return ledger && same_owner(*ledger, settings.installation_id, owner) &&
           !ledger->bindings.empty();
}

// Sets the signed-in user. Without `owner`, no user is signed in.
Task<void> workbuddy_session(App& app, std::optional<std::string> owner,
                             std::optional<std::string> session) {
    const auto held = co_await command_lock().lock();
    active().with([](Active& active) { active = {.generation = active.generation + 1}; });
    if (!owner) co_return;
    check_owner(*owner);
    active().with([&](Active& active) {
        active.owner = owner;
        active.session = session;
    });
    co_await blocking([&] {
        auto settings = settings_at(settings_path(app));
        if (serves(settings, *owner)) ensure_listener(app, settings);
    });
}

void change_session(App& app, std::optional<std::string> owner, std::optional<std::string> token) {
    Runtime::shared().run(workbuddy_session(app, std::move(owner), std::move(token)));
}

}  // namespace

// WorkBuddy may send requests to our port before our server runs. So reserve the port at the start,
// before another user of this computer could take it and receive these requests.
void on_start(App& app) {
    try {
        if (const auto port = settings_at(settings_path(app)).port) hold_port(port);
    } catch (const Failure&) {
        // Ignore the failure: signing in reads the settings again, and reports it.
    }
}

void add_commands(Commands& commands) {
    // Run these calls in order. Otherwise, a user who signs out right after signing in could stay
    // signed in here.
    commands.in_order("workbuddy_session", change_session, "ownerUserId", "sessionToken");
    commands.in_background("workbuddy_status", workbuddy_status, "ownerUserId", "configDirectory");
    commands.in_background("workbuddy_apply", workbuddy_apply, "ownerUserId", "configDirectory",
                           "expectedRevision", "models");
    commands.in_background("workbuddy_remove", workbuddy_remove, "ownerUserId", "configDirectory",
                           "expectedRevision");
    commands.in_background("workbuddy_models", workbuddy_models, "ownerUserId", "providerId");
    commands.in_background("workbuddy_probe", workbuddy_probe, "ownerUserId", "model");
}

}  // namespace desktop_lib::commands::workbuddy
