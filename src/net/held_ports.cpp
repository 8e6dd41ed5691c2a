#include "net/held_ports.h"

#include <fcntl.h>
#include <sys/socket.h>

#include <map>

#include "base/descriptor.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/process.h"
#include "net/listen.h"

namespace korvel {

namespace {

// The sockets that have listened last at each port. As long as one of them is open, the system
// gives the port to nobody but this user.
Guarded<std::map<std::uint16_t, Descriptor>>& held() {
    static Guarded<std::map<std::uint16_t, Descriptor>> held;
    return held;
}

}  // namespace

void keep_port_of(int listener) {
    Descriptor socket(::fcntl(listener, F_DUPFD_CLOEXEC, 0));
    held().with([&](auto& held) { held[port_of(listener)] = std::move(socket); });
}

bool hold_port(std::uint16_t port) {
    try {
        const Descriptor listener(listening_socket("127.0.0.1", port));
        keep_port_of(listener.number());
        stop_listening(listener.number());
        return true;
    } catch (const SystemFailure&) {
        return false;
    }
}

void leave_held_ports(const std::filesystem::path& file) {
    // It does nothing but wait, and ends when the file has gone.
    process::Command keeper{.program = "tail", .arguments = {"--follow=name", file}, .folder = "/"};
    held().with([&](auto& held) {
        if (held.empty()) return;
        for (const auto& [port, socket] : held) {
            stop_listening(socket.number());
            keeper.descriptors.insert(socket.number());
        }
        files::write_atomic(file, "");
        process::start_detached(keeper);
    });
}

}  // namespace korvel
