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

// Replaces the process that has kept the ports since the last run, because some of the ports may no
// longer be needed.
void on_start(App& app) {
    renew(app);
}

// Keeps our ports after the program's end. This includes ports that no file names, because programs
// that we have started may still send requests there.
void on_exit(App& app) {
    renew(app);
}

}  // namespace desktop_lib::commands::port_keeper
