#include "commands/network/port_keeper.h"

#include "net/held_ports.h"

namespace desktop_lib::commands::port_keeper {

namespace {

std::filesystem::path file(const App& app) {
    return app.folders().data / "held-ports";
}

}  // namespace

// By now the ports that others know are held again.
void on_start(App& app) {
    std::error_code there_is_none;
    std::filesystem::remove(file(app), there_is_none);
}

void on_exit(App& app) {
    leave_held_ports(file(app));
}

}  // namespace desktop_lib::commands::port_keeper
