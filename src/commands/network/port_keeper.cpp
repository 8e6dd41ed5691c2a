#include "commands/network/port_keeper.h"

#include "base/log.h"
#include "net/held_ports.h"

namespace desktop_lib::commands::port_keeper {

void renew(const App& app) {
    try {
        back_up_held_ports(app.folders().data / "port-keepers");
    } catch (const Failure& failure) {
        log_line("[port-keeper] others could take our ports after the end: {}", failure.message());
    }
}

// Replaces the process that has kept our ports occupied since the last run. It may still hold ports
// that we no longer need.
void on_start(App& app) {
    renew(app);
}

// Keeps our ports occupied after the program's end, so that no other user can listen there.
// Programs that we have started may still send requests to these ports, even to ones that no
// configuration file contains.
void on_exit(App& app) {
    renew(app);
}

}  // namespace desktop_lib::commands::port_keeper
