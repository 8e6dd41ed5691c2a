#include "net/held_ports.h"

#include <sys/socket.h>
#include <unistd.h>

#include <map>

#include "base/crypto.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/process.h"
#include "base/tcp_sockets.h"
#include "net/listen.h"

namespace korvel {

namespace {

// One socket for each reserved port. It is bound to the port but doesn't listen.
Guarded<std::map<std::uint16_t, Descriptor>>& held() {
    static Guarded<std::map<std::uint16_t, Descriptor>> held;
    return held;
}

// Binds a socket to the port, so that no other user can take it. Returns nothing if another program
// of this user listens there. Throws a SystemFailure if another user has the port.
std::optional<Descriptor> reserve(std::uint16_t port) {
    if (const auto socket = TcpSocket::listening_at(port)) {
        if (socket->user != geteuid()) throw SystemFailure(EADDRINUSE);
        return std::nullopt;
    }
    return bound_socket("127.0.0.1", port);
}

}  // namespace

void hold_port_of(const std::string& address, int listener) {
    const auto port = port_of(listener);
    auto socket = bound_socket(address, port);
    held().with([&](auto& held) { held[port] = std::move(socket); });
}

bool hold_port(std::uint16_t port) {
    try {
        if (auto socket = reserve(port)) {
            held().with([&](auto& held) { held[port] = std::move(*socket); });
        }
        return true;
    } catch (const SystemFailure&) {
        return false;
    }
}

bool is_taken_by_other_user(std::uint16_t port) {
    try {
        reserve(port);
        return false;
    } catch (const SystemFailure&) {
        return true;
    }
}

void back_up_held_ports(const std::filesystem::path& folder) {
    files::make_private_folder(folder);
    const auto former = files::entries(folder);
    held().with([&](const auto& held) {
        if (held.empty()) return;
        const auto file = folder / crypto::new_uuid();
        // The `tail` process holds the ports and keeps this file open. Make the file a link to
        // /dev/null, because an open regular file would prevent the disk with the user's home
        // folder from being unmounted.
        if (::symlink("/dev/null", file.c_str()) != 0) throw SystemFailure(errno);
        process::Command keeper{.program = "setsid",
                                .arguments = {"--fork", "tail", "--follow=name", file},
                                .folder = "/"};
        for (const auto& [port, socket] : held) keeper.descriptors.insert(socket.number());
        process::start_detached(keeper);
    });
    for (const auto& file : former) files::remove_file(file);
}

}  // namespace korvel
