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

// What an earlier run has left may hold ports that nobody calls any more.
void on_start(App& app) {
    renew(app);
}

// Servers that nobody has in his files are known to the programs that we have started.
void on_exit(App& app) {
    renew(app);
}

}  // namespace desktop_lib::commands::port_keeper
