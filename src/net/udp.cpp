/*
 * Exchanges UDP datagrams on one port and keeps track of which of this machine's addresses each
 * one uses, by control messages that `own_address` reads and `put_info` writes. A Port shares its
 * State with the handler that waits for datagrams. Each handler passes what has arrived to `take`
 * and then starts the next wait, until the port is closed and `take` is cleared. An Address holds
 * either family in one union, and its family decides which member counts.
 */
#include "net/udp.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <sys/socket.h>

#include <boost/asio/posix/stream_descriptor.hpp>

#include "base/descriptor.h"
#include "base/failure.h"

namespace korvel::udp {

using Socket = boost::asio::posix::stream_descriptor;

namespace {

// Room for the control message that says which address of this machine a datagram was sent to, or
// has to be sent from.
using Control = std::array<char, CMSG_SPACE(sizeof(in6_pktinfo))>;

Address own_address(msghdr& message, int family, std::uint16_t port) {
    Address own;
    own.place.any.sa_family = family;
    for (auto* part = CMSG_FIRSTHDR(&message); part; part = CMSG_NXTHDR(&message, part)) {
        if (part->cmsg_level == IPPROTO_IP && part->cmsg_type == IP_PKTINFO) {
            // `ipi_addr` is the destination in the datagram's header. For sending, the address
            // goes into `ipi_spec_dst` instead.
            own.place.v4.sin_addr = reinterpret_cast<in_pktinfo*>(CMSG_DATA(part))->ipi_addr;
        } else if (part->cmsg_level == IPPROTO_IPV6 && part->cmsg_type == IPV6_PKTINFO) {
            own.place.v6.sin6_addr = reinterpret_cast<in6_pktinfo*>(CMSG_DATA(part))->ipi6_addr;
        }
    }
    // This also sets the port of an IPv6 address, where the port is at the same offset.
    own.place.v4.sin_port = htons(port);
    return own;
}

template <class Info>
void put_info(msghdr& message, int level, int type, const Info& info) {
    // Has to be set first, because CMSG_FIRSTHDR returns null if the length has no room for a
    // header. CMSG_SPACE includes the padding after the data; CMSG_LEN below doesn't.
    message.msg_controllen = CMSG_SPACE(sizeof info);
    auto* part = CMSG_FIRSTHDR(&message);
    part->cmsg_level = level;
    part->cmsg_type = type;
    part->cmsg_len = CMSG_LEN(sizeof info);
    std::memcpy(CMSG_DATA(part), &info, sizeof info);
}

bool reaches_others(const Address& address) {
    if (address.family() == AF_INET) {
        // In host byte order, shifting by 24 leaves the first octet and by 16 the first two. 127
        // is loopback and 0xA9FE is 169.254, the link-local range, just as in the IPv6 case below.
        const auto number = ntohl(address.place.v4.sin_addr.s_addr);
        return number >> 24 != 127 && number >> 16 != 0xA9FE;
    }
    const auto& number = address.place.v6.sin6_addr;
    return !IN6_IS_ADDR_LOOPBACK(&number) && !IN6_IS_ADDR_LINKLOCAL(&number);
}

}  // namespace

socklen_t Address::size() const {
    return family() == AF_INET ? sizeof place.v4 : sizeof place.v6;
}

std::string Address::text() const {
    std::array<char, INET6_ADDRSTRLEN> number{};
    const bool v4 = family() == AF_INET;
    const void* bytes = v4 ? static_cast<const void*>(&place.v4.sin_addr) : &place.v6.sin6_addr;
    ::inet_ntop(family(), bytes, number.data(), number.size());
    // IPv6 addresses contain colons, so brackets set them off from the port; `parse` expects the
    // same form. `fmt::runtime` is needed because the format is chosen at run time.
    return fmt::format(fmt::runtime(v4 ? "{}:{}" : "[{}]:{}"), number.data(),
                       ntohs(place.v4.sin_port));
}

std::optional<Address> Address::parse(std::string_view text) {
    // The last colon, because an IPv6 address has others before it.
    const auto colon = text.rfind(':');
    if (colon == std::string_view::npos) return std::nullopt;
    std::uint16_t port = 0;
    const auto end = text.data() + text.size();
    // The number has to fill the rest of the text: "80x" stops before the end, while an empty port
    // and 65536, which doesn't fit into 16 bits, give an error.
    const auto [rest, error] = std::from_chars(text.data() + colon + 1, end, port);
    if (error != std::errc() || rest != end) return std::nullopt;

    Address address;
    std::string number(text.substr(0, colon));
    // Brackets alone decide the family, so an IPv6 address without them is tried as IPv4 and
    // refused.
    const bool v6 = number.starts_with('[') && number.ends_with(']');
    if (v6) number = number.substr(1, number.size() - 2);
    address.place.any.sa_family = v6 ? AF_INET6 : AF_INET;
    address.place.v4.sin_port = htons(port);
    void* bytes = v6 ? static_cast<void*>(&address.place.v6.sin6_addr) : &address.place.v4.sin_addr;
    if (::inet_pton(address.family(), number.c_str(), bytes) != 1) return std::nullopt;
    return address;
}

std::vector<Address> own_addresses() {
    ifaddrs* all = nullptr;
    if (::getifaddrs(&all) != 0) return {};
    std::vector<Address> found;
    for (const auto* entry = all; entry; entry = entry->ifa_next) {
        // An interface without an address has a null `ifa_addr`.
        if (!entry->ifa_addr || !(entry->ifa_flags & IFF_UP)) continue;
        Address address;
        address.place.any.sa_family = entry->ifa_addr->sa_family;
        // Has to come before the copy, because `size` takes every family other than AF_INET for
        // IPv6.
        if (address.family() != AF_INET && address.family() != AF_INET6) continue;
        std::memcpy(&address.place, entry->ifa_addr, address.size());
        if (reaches_others(address)) found.push_back(address);
    }
    ::freeifaddrs(all);
    return found;
}

// Held by the Port and by the pending handler, so a handler that runs after the Port has gone
// still finds it.
struct Port::State : std::enable_shared_from_this<State> {
    // `socket` takes over the descriptor `number` and closes it in the end.
    State(Worker& worker, int family, int number, Take take)
        : socket(worker.io(), number), family(family), take(std::move(take)) {
        Address own;
        auto size = static_cast<socklen_t>(sizeof own.place);
        ::getsockname(number, &own.place.any, &size);
        port = ntohs(own.place.v4.sin_port);
    }

    void receive() {
        // `shared_from_this` works only once a shared_ptr owns the State, so the first call comes
        // from Port's constructor and not from the one above.
        socket.async_wait(Socket::wait_read, [state = shared_from_this()](auto error) {
            if (error || !state->take) return;
            // Stop after some datagrams, so that other work on this worker gets its turn.
            for (int i = 0; i < 64 && state->take && state->receive_one(); ++i) {
            }
            // Starts a new wait. If datagrams were left after the 64 rounds, the socket is still
            // readable and the wait ends soon.
            if (state->take) state->receive();
        });
    }

    // Returns whether to try again, which isn't the same as whether a datagram came.
    bool receive_one() {
        // UDP's length field has 16 bits, so a datagram fits whole. The bytes last only until this
        // method returns.
        std::array<char, 65536> bytes;
        Control control;
        Address from;
        iovec place{bytes.data(), bytes.size()};
        msghdr message{.msg_name = &from.place,
                       .msg_namelen = sizeof from.place,
                       .msg_iov = &place,
                       .msg_iovlen = 1,
                       .msg_control = control.data(),
                       .msg_controllen = control.size()};
        // EAGAIN means that nothing is waiting, EBADF that the socket is closed; both end the
        // round.
        const auto size = ::recvmsg(socket.native_handle(), &message, MSG_DONTWAIT);
        // An error may concern a datagram that was sent earlier. Then go on, because a received one
        // may be waiting.
        if (size < 0) return errno != EAGAIN && errno != EBADF;
        take(from, own_address(message, family, port),
             {bytes.data(), static_cast<std::size_t>(size)});
        return true;
    }

    Socket socket;
    const int family;
    std::uint16_t port = 0;
    Take take;  // None once the port is closed.
};

Port::Port(Worker& worker, int family, Take take) {
    // Closes the socket if anything below throws, until `release` hands it to the State.
    Descriptor socket(::socket(family, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!socket) throw SystemFailure(errno);
    const auto set = [&](int level, int option, int value) {
        ::setsockopt(socket.number(), level, option, &value, sizeof value);
    };
    // The options are set before `bind`, so that even the first datagram brings its destination
    // address. IPV6_V6ONLY keeps IPv4 traffic out, so each port deals with a single family.
    if (family == AF_INET6) {
        set(IPPROTO_IPV6, IPV6_V6ONLY, 1);
        set(IPPROTO_IPV6, IPV6_RECVPKTINFO, 1);
    } else {
        set(IPPROTO_IP, IP_PKTINFO, 1);
    }
    // Datagrams of a fast sender have to wait in this buffer until the worker reads them.
    set(SOL_SOCKET, SO_RCVBUF, 2 << 20);

    Address any;
    any.place.any.sa_family = family;
    if (::bind(socket.number(), &any.place.any, any.size()) != 0) throw SystemFailure(errno);
    state_ = std::make_shared<State>(worker, family, socket.release(), std::move(take));
    state_->receive();
}

Port::~Port() {
    // Cleared before closing, so that a handler that is already queued finds no `take` and starts
    // no new wait. Closing ends a pending wait with an error, and its handler then lets go of the
    // State. No lock guards this, so it has to happen on the port's worker.
    state_->take = nullptr;
    boost::system::error_code ignored;
    state_->socket.close(ignored);
}

std::uint16_t Port::number() const {
    return state_->port;
}

// `from` must have the port's family, because that decides which union member is read. Its port is
// ignored: datagrams leave from the port of the socket. A datagram that can't be sent at once is
// dropped without notice.
void Port::send(const Address& from, const Address& to, std::string_view datagram) {
    Control control{};
    iovec place{const_cast<char*>(datagram.data()), datagram.size()};
    // msghdr has no const pointers, but `sendmsg` only reads through these.
    msghdr message{.msg_name = const_cast<sockaddr*>(&to.place.any),
                   .msg_namelen = to.size(),
                   .msg_iov = &place,
                   .msg_iovlen = 1,
                   .msg_control = control.data(),
                   .msg_controllen = control.size()};
    // The interface index stays 0 in both cases, so the system chooses the interface by its
    // routes.
    if (state_->family == AF_INET) {
        put_info(message, IPPROTO_IP, IP_PKTINFO,
                 in_pktinfo{.ipi_spec_dst = from.place.v4.sin_addr});
    } else {
        put_info(message, IPPROTO_IPV6, IPV6_PKTINFO,
                 in6_pktinfo{.ipi6_addr = from.place.v6.sin6_addr});
    }
    ::sendmsg(state_->socket.native_handle(), &message, MSG_DONTWAIT | MSG_NOSIGNAL);
}

}  // namespace korvel::udp
