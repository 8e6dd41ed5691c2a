#pragma once

#include <netinet/in.h>

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "net/runtime.h"

namespace korvel::udp {

// An IP address with a port: "10.0.0.7:5000", "[2001:db8::7]:5000".
struct Address {
    static std::optional<Address> parse(std::string_view text);
    std::string text() const;

    int family() const { return place.any.sa_family; }
    socklen_t size() const;

    union {
        sockaddr any;
        sockaddr_in v4;
        sockaddr_in6 v6;
    } place{.v6 = {}};
};

// Returns the addresses at which other machines may reach this one, with port 0. Leaves out
// link-local addresses, which can't be reached from other networks.
std::vector<Address> own_addresses();

// A UDP port on all IPv4 addresses of this machine (AF_INET) or on all IPv6 addresses (AF_INET6).
// The system chooses the port's number. Used only on the thread of the worker that the constructor
// gets.
class Port {
 public:
    // `datagram` is valid until the call returns.
    using Take =
        std::function<void(const Address& from, const Address& to, std::string_view datagram)>;

    // Throws a SystemFailure if the system can't open the port.
    Port(Worker& worker, int family, Take take);
    Port(const Port&) = delete;
    ~Port();

    std::uint16_t number() const;
    // Sends without waiting. If the system can't take the datagram now, it is lost, as can happen
    // to any datagram. `from` is the address of this machine that the datagram names as its sender.
    void send(const Address& from, const Address& to, std::string_view datagram);

    struct State;

 private:
    std::shared_ptr<State> state_;
};

}  // namespace korvel::udp
