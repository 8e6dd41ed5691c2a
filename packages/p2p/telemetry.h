/*
 * Defines plain records together with their JSON form. NetProfile and ConnectionReport list their
 * members in `fields`, the enums give their texts through `json_names`, and AddrRecord converts
 * itself with `to_json`. ConnectionReport contains a NetProfile, so a report also carries what is
 * known about the network. Nothing here checks that the members of a record fit together; that is
 * up to the code that fills it.
 */
#pragma once

#include "base/json/records.h"

// Describes where this computer can be reached and how well its connections to phones work, as JSON
// for Korvel's window and its online service.
namespace korvel_p2p {

namespace json = korvel::json;

namespace wire {

// Where an endpoint can be reached.
struct AddrRecord {
    std::string id;
    std::vector<std::string> direct;  // "10.0.0.7:5000", sorted.

    static AddrRecord of(std::string id, std::vector<std::string> direct);

    // Leaves out `direct` if it is empty.
    json::Value to_json() const;
    static constexpr std::string_view contract_type =
        "{ id: string; relays?: string[]; direct?: string[] }";
};

}  // namespace wire

namespace telemetry {

struct NetProfile {
    bool udp_v4 = false;
    bool udp_v6 = false;
    // Empty is a third state, different from false: the answer isn't known.
    std::optional<bool> mapping_varies;
    bool has_global_v6 = false;
    std::optional<std::string> preferred_relay;
    std::optional<std::uint64_t> relay_latency_ms;

    // A new member needs an entry here as well, or it is missing from the JSON. The texts are the
    // format's names, so changing one changes the format.
    static constexpr auto fields = std::tuple{
        json::required("udp_v4", &NetProfile::udp_v4),
        json::required("udp_v6", &NetProfile::udp_v6),
        json::optional("mapping_varies", &NetProfile::mapping_varies),
        json::required("has_global_v6", &NetProfile::has_global_v6),
        json::optional("preferred_relay", &NetProfile::preferred_relay),
        json::optional("relay_latency_ms", &NetProfile::relay_latency_ms),
    };
};

enum class PathKind { direct, relay, unknown };
// Only the parameter's type matters: it selects the overload for this enum.
constexpr auto json_names(PathKind) {
    return std::array{
        json::named("direct", PathKind::direct),
        json::named("relay", PathKind::relay),
        json::named("unknown", PathKind::unknown),
    };
}

struct LinkSnapshot {
    PathKind path = PathKind::unknown;
    std::optional<std::uint64_t> rtt_ms;
    std::uint64_t tx_bytes = 0;
    std::uint64_t rx_bytes = 0;
    std::uint64_t lost_packets = 0;
    std::uint64_t paths_open = 0;
};

enum class FailureStage { local_bind, no_network, peer_unresolved, handshake, rejected, dropped };
constexpr auto json_names(FailureStage) {
    return std::array{
        json::named("local_bind", FailureStage::local_bind),
        json::named("no_network", FailureStage::no_network),
        json::named("peer_unresolved", FailureStage::peer_unresolved),
        json::named("handshake", FailureStage::handshake),
        json::named("rejected", FailureStage::rejected),
        json::named("dropped", FailureStage::dropped),
    };
}

struct ConnectionReport {
    // The defaults describe an attempt that hasn't succeeded, with no path, times or failure stage
    // known yet.
    bool ok = false;
    PathKind path = PathKind::unknown;
    std::optional<std::uint64_t> connect_ms;
    std::optional<std::uint64_t> upgraded_to_direct_ms;
    std::optional<FailureStage> failure;
    NetProfile profile;

    static constexpr auto fields = std::tuple{
        json::required("ok", &ConnectionReport::ok),
        json::required("path", &ConnectionReport::path),
        json::optional("connect_ms", &ConnectionReport::connect_ms),
        json::optional("upgraded_to_direct_ms", &ConnectionReport::upgraded_to_direct_ms),
        json::optional("failure", &ConnectionReport::failure),
        json::required("profile", &ConnectionReport::profile),
    };
};

}  // namespace telemetry

}  // namespace korvel_p2p
