/*
 * Routes UDP datagrams to QUIC connections by connection id and builds the public Endpoint on top
 * of that. A datagram goes from a port to `receive`, which hands it to the connection registered
 * under its id, answers an unknown version, or passes it to `accept`. There the number of
 * unfinished handshakes decides whether a client is taken at once, must first return a token, or
 * is ignored. Tasks share the core with the Endpoint, so the core can outlive it. `closing`, set
 * by `end_all`, stops new clients and ends `next_attempt`.
 */
#include "base/crypto.h"
#include "base/log.h"
#include "p2p/quic/core.h"

namespace korvel_p2p::quic {

using namespace korvel;

namespace {

// With `calm_handshakes` or more unfinished handshakes, new clients must first prove that their
// address is really theirs. With `most_handshakes`, no new client can connect.
constexpr std::size_t calm_handshakes = 32, most_handshakes = 256;

constexpr auto token_lasts = 10 * NGTCP2_SECONDS;

// The result points into both addresses and copies nothing, so they must outlive it. ngtcp2 takes
// pointers to non-const data, hence the cast.
ngtcp2_path path_of(const udp::Address& own, const udp::Address& other) {
    const auto part = [](const udp::Address& address) {
        return ngtcp2_addr{const_cast<sockaddr*>(&address.place.any), address.size()};
    };
    return {part(own), part(other), nullptr};
}

udp::Address address_of(const ngtcp2_addr& part) {
    udp::Address address;
    std::memcpy(&address.place, part.addr, part.addrlen);
    return address;
}

}  // namespace

// Created on the first call and never deleted, so that it is still there while static objects are
// destroyed at exit.
Runtime& thread() {
    static auto* const thread = new Runtime("korvel-p2p", 1);
    return *thread;
}

// The random secret protects the retry tokens, so a token is accepted by the endpoint that issued
// it and by no other.
EndpointCore::EndpointCore(Worker& worker, Credentials credentials, std::string protocol)
    : worker(worker),
      credentials(std::move(credentials)),
      protocol(std::move(protocol)),
      secret(crypto::random_bytes(32)) {}

void EndpointCore::open_ports() {
    const auto open = [this](int family) {
        return std::make_unique<udp::Port>(worker, family,
                                           [this](const auto& from, const auto& to, auto datagram) {
                                               receive(from, to, datagram);
                                           });
    };
    v4 = open(AF_INET);
    v4_number = v4->number();
    try {
        v6 = open(AF_INET6);
        v6_number = v6->number();
    } catch (const SystemFailure&) {
        // Go on without IPv6, which many machines don't have.
    }
}

// Without a port for the remote address's family, the datagram is dropped silently. This is also
// the case after `close` has reset both ports.
void EndpointCore::send(const ngtcp2_path& path, std::string_view datagram) {
    const auto& port = path.remote.addr->sa_family == AF_INET ? v4 : v6;
    if (port) port->send(address_of(path.local), address_of(path.remote), datagram);
}

void EndpointCore::receive(const udp::Address& from, const udp::Address& to,
                           std::string_view datagram) {
    // Ignore empty datagrams, because they would make ngtcp2 end the program. Anybody can send
    // them.
    if (datagram.empty()) return;
    const auto path = path_of(to, from);
    ngtcp2_version_cid head;
    // Packets with a short header don't state how long their id is, so `id_size` has to be the
    // length of the ids that we hand out.
    const auto error =
        ngtcp2_pkt_decode_version_cid(&head, bytes_of(datagram), datagram.size(), id_size);
    if (error == NGTCP2_ERR_VERSION_NEGOTIATION) return send_supported_versions(path, head);
    if (error != 0) return;

    const auto found = connections.find(Id(text_of(head.dcid, head.dcidlen)));
    if (found == connections.end()) return accept(path, datagram);
    // Copy the pointer, because `receive` may remove the connection from `connections`.
    const auto connection = found->second;
    connection->receive(path, datagram);
}

void EndpointCore::send_supported_versions(const ngtcp2_path& path,
                                           const ngtcp2_version_cid& head) {
    const std::uint32_t known = NGTCP2_PROTO_VER_V1;
    std::array<std::uint8_t, NGTCP2_MAX_UDP_PAYLOAD_SIZE> packet;
    // The ids swap roles: the client's source id becomes the destination, by which the client
    // recognizes the answer.
    const auto size = ngtcp2_pkt_write_version_negotiation(
        packet.data(), packet.size(), crypto::random_bytes(1)[0], head.scid, head.scidlen,
        head.dcid, head.dcidlen, &known, 1);
    if (size > 0) send(path, text_of(packet.data(), size));
}

void EndpointCore::accept(const ngtcp2_path& path, std::string_view datagram) {
    ngtcp2_pkt_hd head;
    if (closing || ngtcp2_accept(&head, bytes_of(datagram), datagram.size()) != 0) return;

    ConnectionCore::Start start{.side = TlsSession::Side::server,
                                .path = path,
                                .peer_id = head.scid,
                                .version = head.version,
                                .first_id = head.dcid};
    // A valid token yields the id that the client chose before our Retry, while the packet now
    // bears the id from the Retry. The handshake has to confirm both to the client, so tokens are
    // checked even when few handshakes are open. A bad token leaves `second_id` empty and counts
    // as none.
    if (head.tokenlen > 0) {
        ngtcp2_cid first_id;
        if (ngtcp2_crypto_verify_retry_token(
                &first_id, head.token, head.tokenlen, bytes_of(secret), secret.size(), head.version,
                path.remote.addr, path.remote.addrlen, &head.dcid, token_lasts, now()) == 0) {
            start.first_id = first_id;
            start.second_id = head.dcid;
        }
    }
    // With 31 handshakes a client is taken without a token, with 32 to 255 it needs one, and from
    // 256 on even a valid token doesn't help.
    if (handshakes >= most_handshakes) return;
    if (handshakes >= calm_handshakes && !start.second_id) return demand_token(path, head);
    try {
        ConnectionCore::begin(shared_from_this(), start)->receive(path, datagram);
    } catch (const Failure& error) {
        log_line("p2p: no connection can be taken: {}", error.message());
    }
}

// Stores nothing about the client. The token is bound to its address, the new id and its first id,
// so `accept` can check them when the client's next packet brings the token back.
void EndpointCore::demand_token(const ngtcp2_path& path, const ngtcp2_pkt_hd& head) {
    const auto id = new_id();
    std::array<std::uint8_t, 256> token;
    const auto token_size = ngtcp2_crypto_generate_retry_token(
        token.data(), bytes_of(secret), secret.size(), head.version, path.remote.addr,
        path.remote.addrlen, &id, &head.dcid, now());
    if (token_size < 0) return;
    std::array<std::uint8_t, NGTCP2_MAX_UDP_PAYLOAD_SIZE> packet;
    const auto size =
        ngtcp2_crypto_write_retry(packet.data(), packet.size(), head.version, &head.scid, &id,
                                  &head.dcid, token.data(), token_size);
    if (size > 0) send(path, text_of(packet.data(), size));
}

void EndpointCore::end_all() {
    // Set first, so that `accept` takes no client from here on and tasks woken by `attempted` see
    // it.
    closing = true;
    // Drop the attempts, because they keep connections alive, and those keep this endpoint alive.
    attempts.clear();
    attempted.notify();
    for (const auto& connection : all()) connection->close(0, "");
}

// A connection can be registered under several ids, and the set keeps it once. The shared pointers
// keep the connections alive even if `connections` changes while a caller walks through the
// result.
std::set<std::shared_ptr<ConnectionCore>> EndpointCore::all() const {
    std::set<std::shared_ptr<ConnectionCore>> found;
    for (const auto& [id, connection] : connections) found.insert(connection);
    return found;
}

// ---- The public interface

Task<std::unique_ptr<Endpoint>> Endpoint::bind(Credentials credentials, std::string protocol) {
    auto& worker = (co_await this_task()).worker;
    auto core = std::make_shared<EndpointCore>(worker, std::move(credentials), std::move(protocol));
    core->open_ports();
    co_return std::unique_ptr<Endpoint>(new Endpoint(std::move(core)));
}

Endpoint::~Endpoint() {
    // Read before the lambda empties `core_`. Posting makes `end_all` run on the worker, whichever
    // thread destroys the Endpoint, and the lambda keeps the core alive until then.
    auto& worker = core_->worker;
    worker.post([core = std::move(core_)] { core->end_all(); });
}

Task<std::optional<Endpoint::Attempt>> Endpoint::next_attempt() {
    // The copy keeps the core alive if the Endpoint is destroyed during the wait.
    const auto core = core_;
    while (!core->closing && core->attempts.empty()) co_await core->attempted.wait();
    if (core->closing) co_return std::nullopt;
    auto attempt = std::move(core->attempts.front());
    core->attempts.pop_front();
    co_return attempt;
}

std::vector<udp::Address> Endpoint::addresses() const {
    auto all = udp::own_addresses();
    std::erase_if(all, [this](udp::Address& address) {
        const std::uint16_t number =
            address.family() == AF_INET ? core_->v4_number : core_->v6_number;
        // IPv4 and IPv6 addresses store the port at the same offset, so this sets it for both.
        address.place.v4.sin_port = htons(number);
        return number == 0;
    });
    return all;
}

Task<Connection> Endpoint::connect(udp::Address address, PublicKey peer) {
    // Leave our own address empty, because the system chooses one from which the peer can be
    // reached.
    udp::Address own;
    own.place.any.sa_family = address.family();
    const auto core = ConnectionCore::begin(core_, {.side = TlsSession::Side::client,
                                                    .path = path_of(own, address),
                                                    .peer_id = new_id(),
                                                    .expected = std::move(peer)});
    // Exists before the wait, so if this task throws or is stopped, destroying it closes the
    // connection.
    auto connection = make_connection(core);
    core->flush_soon();
    while (!core->ready) {
        if (core->lost()) throw Lost(*core->lost());
        co_await core->established.wait();
    }
    co_return connection;
}

void Endpoint::refuse(std::uint64_t code, Refusal refusal) {
    core_->worker.post([core = core_, code, refusal = std::move(refusal)]() mutable {
        core->refusal = std::move(refusal);
        for (const auto& connection : core->all()) {
            // Skip unfinished handshakes, because their peers haven't proven a key yet. The
            // refusal stored above is there for them later.
            if (!connection->ready) continue;
            if (const auto reason = core->refusal(connection->peer)) {
                connection->close(code, *reason);
            }
        }
    });
}

Task<void> Endpoint::close() {
    const auto core = core_;
    core->end_all();
    while (!core->connections.empty()) co_await core->left.wait();
    // Only now, because connections that are closing may still send through these ports.
    core->v4.reset();
    core->v6.reset();
}

}  // namespace korvel_p2p::quic
