#include "commands/codex/relay.h"
#include "commands/codex_http_proxy/server.h"
#include "commands/custom_relay/custom_relay.h"
#include "commands/dev_tools.h"
#include "commands/local_notify.h"
#include "commands/network_proxy/network_proxy.h"
#include "commands/network_route/network_route.h"
#include "commands/power.h"
#include "commands/tray/tray.h"
#include "lib/commands.h"

namespace desktop_lib {

// One line for each feature, in alphabetical order.
const Commands& all_commands() {
    static const Commands commands = [] {
        Commands all;
        commands::codex::add_commands(all);
        commands::codex_http_proxy::add_commands(all);
        commands::custom_relay::add_commands(all);
        commands::dev_tools::add_commands(all);
        commands::local_notify::add_commands(all);
        commands::network_proxy::add_commands(all);
        commands::network_route::add_commands(all);
        commands::power::add_commands(all);
        commands::tray::add_commands(all);
        return all;
    }();
    return commands;
}

}  // namespace desktop_lib
