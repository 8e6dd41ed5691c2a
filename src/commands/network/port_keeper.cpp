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

// The last run's keeper may hold ports that nobody calls any more.
void on_start(App& app) {
    renew(app);
}

// Programs that we have started may still call servers whose ports stand in nobody's files.
void on_exit(App& app) {
    renew(app);
}

}  // namespace desktop_lib::commands::port_keeper
