#include "net/held_ports.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <map>

#include "base/descriptor.h"
#include "base/guarded.h"

namespace korvel {

namespace {

Guarded<std::map<std::uint16_t, Descriptor>>& held() {
    static Guarded<std::map<std::uint16_t, Descriptor>> held;
    return held;
}

}  // namespace

bool hold_port(std::uint16_t port) {
    // Without SO_REUSEADDR nobody else can take it as long as this one doesn't listen.
    Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_in place{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    if (::bind(socket.number(), reinterpret_cast<const sockaddr*>(&place), sizeof place) != 0) {
        return false;
    }
    held().with([&](auto& held) { held[port] = std::move(socket); });
    return true;
}

void release_held_port(std::uint16_t port) {
    held().with([&](auto& held) { held.erase(port); });
}

}  // namespace korvel
