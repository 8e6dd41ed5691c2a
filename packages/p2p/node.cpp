/*
 * Runs this computer's peer endpoint and decides which phones may use it. `accept_next` takes
 * attempts from the endpoint one by one, checks each peer against the list, closes refused
 * connections and returns the first allowed one. The list lives in up to three places: the file,
 * `authorizer_` and a snapshot inside the endpoint. `replace_grants` and `clear_grants` update
 * them in different orders while they hold `changing_`.
 */
#include "p2p/node.h"

namespace korvel_p2p::node {

using namespace korvel;

namespace {

constexpr std::uint64_t refused_code = 4403;

std::optional<std::string> refusal(auth::AuthCheck outcome) {
    switch (outcome) {
        case auth::AuthCheck::no_grants:
            return "no_grants";
        case auth::AuthCheck::not_authorized:
            return "not_authorized";
        case auth::AuthCheck::authorized:
            return std::nullopt;
    }
}

}  // namespace

Task<std::shared_ptr<P2pNode>> P2pNode::start(const identity::Identity& identity,
                                              auth::Authorizer authorizer) {
    auto id = identity.key.public_key().text();
    try {
        auto endpoint =
            co_await quic::Endpoint::bind(quic::Credentials(identity.key), proto::protocol);
        // The constructor is private, so `make_shared` can't call it.
        co_return std::shared_ptr<P2pNode>(
            new P2pNode(std::move(endpoint), std::move(id), std::move(authorizer)));
    } catch (const Failure& error) {
        throw Failure("binding the peer endpoint failed: " + error.message());
    }
}

P2pNode::P2pNode(std::unique_ptr<quic::Endpoint> endpoint, std::string id,
                 auth::Authorizer authorizer)
    : endpoint_(std::move(endpoint)),
      id_(std::move(id)),
      authorizer_(std::move(authorizer), "授权表锁中毒") {
    // Give the endpoint the initial list right away, before anyone asks for attempts.
    refuse_unauthorized();
}

Task<std::optional<quic::Connection>> P2pNode::accept_next(
    std::function<void(const Attempt&)> report) {
    while (auto attempt = co_await endpoint_->next_attempt()) {
        if (!attempt->connection) {
            report(Failed{attempt->failure});
            continue;
        }
        const auto& connection = *attempt->connection;
        const auto peer = connection.peer().text();
        // `reason` goes to the peer and `told` to `report`. They differ only if the list can't be
        // consulted: the phone is still refused, but `report` gets one of the two reasons that
        // `Refused` may carry.
        std::optional<std::string> reason, told;
        try {
            reason = told = refusal(authorizer_.with(
                [&](const auto& authorizer) { return authorizer.check(connection.peer()); }));
        } catch (const Failure&) {
            reason = "authorization unavailable";
            told = "not_authorized";
        }
        if (!reason) {
            report(Accepted{peer});
            co_return connection;
        }
        connection.close(refused_code, *reason);
        report(Refused{peer, *told});
    }
    co_return std::nullopt;
}

Task<void> P2pNode::close() {
    co_await endpoint_->close();
}

wire::AddrRecord P2pNode::addr() const {
    std::vector<std::string> direct;
    for (const auto& address : endpoint_->addresses()) direct.push_back(address.text());
    return wire::AddrRecord::of(id_, std::move(direct));
}

telemetry::NetProfile P2pNode::profile() const {
    // Report only what this computer's own addresses show, because we ask no outside service to
    // examine our network.
    telemetry::NetProfile profile;
    // An address that starts with 2001 has the first byte 0x20, and 0x20 >> 5 is 1. A link-local
    // address starts with 0xfe, which gives 7 and doesn't count as global.
    for (const auto& address : endpoint_->addresses()) {
        const bool v4 = address.family() == AF_INET;
        (v4 ? profile.udp_v4 : profile.udp_v6) = true;
        // Addresses in 2000::/3 are valid in the whole internet.
        if (!v4 && address.place.v6.sin6_addr.s6_addr[0] >> 5 == 1) profile.has_global_v6 = true;
    }
    return profile;
}

telemetry::LinkSnapshot P2pNode::link_snapshot(const quic::Connection& connection) {
    const auto counters = connection.counters();
    return {.path = telemetry::PathKind::direct,
            .rtt_ms = counters.round_trip_ms,
            .tx_bytes = counters.sent_bytes,
            .rx_bytes = counters.received_bytes,
            .lost_packets = counters.lost_packets,
            .paths_open = connection.closed() ? 0u : 1u};
}

std::size_t P2pNode::replace_grants(const std::vector<Phone>& phones, std::uint64_t now_ms) {
    const std::scoped_lock changing(changing_);
    const auto path = authorizer_.with([](const auto& authorizer) { return authorizer.path(); });
    // Load the old file although none of its content is kept. This throws if we can't read the
    // file, so we never overwrite content that we don't understand.
    auto next = path ? auth::Authorizer::load(*path) : auth::Authorizer();
    next.clear();
    std::size_t count = 0;
    for (const auto& phone : phones) {
        std::string id;
        try {
            id = identity::parse_endpoint_id(phone.endpoint_id).text();
        } catch (const Failure&) {
            continue;
        }
        // Two entries with the same id count twice but leave one grant, with the label of the
        // later one.
        next.add({id, phone.label.value_or("手机"), now_ms});
        ++count;
    }
    // Save first. If this throws, `authorizer_` and the endpoint still have the old list.
    if (path) next.save();
    authorizer_.with([&](auto& authorizer) { authorizer = std::move(next); });
    refuse_unauthorized();
    return count;
}

void P2pNode::clear_grants() {
    const std::scoped_lock changing(changing_);
    // Here memory and the endpoint come before the file, the reverse of `replace_grants`, so that
    // phones are shut out before `save` can throw. Without a path, `save` throws every time.
    const auto empty = authorizer_.with([](auto& authorizer) {
        authorizer.clear();
        return authorizer;
    });
    refuse_unauthorized();
    empty.save();
}

std::size_t P2pNode::authorized_count() const {
    try {
        return authorizer_.with([](const auto& authorizer) { return authorizer.size(); });
    } catch (const Failure&) {
        return 0;
    }
}

void P2pNode::refuse_unauthorized() {
    // The endpoint gets its own copy and can ask it without our lock. It doesn't see later changes
    // to `authorizer_`, so each change must be followed by this call.
    endpoint_->refuse(refused_code, [authorizer = authorizer_.copy()](const auto& peer) {
        return refusal(authorizer.check(peer));
    });
}

}  // namespace korvel_p2p::node
