/*
 * Builds the table through which a command from the shell reaches its feature. Each feature listed
 * here adds its own entries to one shared Commands object. The first call of all_commands() fills
 * the table; later calls return the same one, which application_handlers() uses for each incoming
 * command. A feature that isn't called here has no commands in the table.
 */
#include "commands/cc_switch_import.h"
#include "commands/client_profile.h"
#include "commands/codex/codex.h"
#include "commands/codex_app.h"
#include "commands/codex_catalog/codex_catalog.h"
#include "commands/codex_cli/codex_cli.h"
#include "commands/codex_context_window.h"
#include "commands/codex_defaults.h"
#include "commands/codex_http_proxy/server.h"
#include "commands/custom_relay/custom_relay.h"
#include "commands/dev_tools.h"
#include "commands/install_location.h"
#include "commands/invoice.h"
#include "commands/local_notify.h"
#include "commands/network_proxy/network_proxy.h"
#include "commands/network_route/network_route.h"
#include "commands/power.h"
#include "commands/provider_oauth/provider_oauth.h"
#include "commands/proxy_usage.h"
#include "commands/remote/spawn_candidates.h"
#include "commands/skills/skill_hub/skill_hub.h"
#include "commands/tray/tray.h"
#include "commands/zelvo_models.h"
#include "lib/commands.h"

namespace desktop_lib {

// One line for each feature, in alphabetical order.
const Commands& all_commands() {
    // The lambda runs at once, so the table can be filled step by step and still be const
    // afterwards. If several threads make the first call together, one fills the table while the
    // others wait, so nobody sees it half filled.
    static const Commands commands = [] {
        // If one of the calls below throws, this local table is lost, and the next call of
        // all_commands() starts again with an empty one.
        Commands all;
        commands::cc_switch_import::add_commands(all);
        commands::client_profile::add_commands(all);
        commands::codex::add_commands(all);
        commands::codex_app::add_commands(all);
        commands::codex_catalog::add_commands(all);
        commands::codex_cli::add_commands(all);
        commands::codex_context_window::add_commands(all);
        commands::codex_defaults::add_commands(all);
        commands::codex_http_proxy::add_commands(all);
        commands::custom_relay::add_commands(all);
        commands::dev_tools::add_commands(all);
        commands::install_location::add_commands(all);
        commands::invoice::add_commands(all);
        commands::local_notify::add_commands(all);
        commands::network_proxy::add_commands(all);
        commands::network_route::add_commands(all);
        commands::power::add_commands(all);
        commands::provider_oauth::add_commands(all);
        commands::proxy_usage::add_commands(all);
        commands::remote::add_spawn_commands(all);
        commands::skill_hub::add_commands(all);
        commands::tray::add_commands(all);
        commands::zelvo_models::add_commands(all);
        return all;
    }();
    return commands;
}

}  // namespace desktop_lib
