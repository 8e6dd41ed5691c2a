#include "commands/tray/tray.h"
#include "lib/commands.h"

namespace desktop_lib {

// One line for each feature, in alphabetical order.
const Commands& all_commands() {
    static const Commands commands = [] {
        Commands all;
        commands::tray::add_commands(all);
        return all;
    }();
    return commands;
}

}  // namespace desktop_lib
