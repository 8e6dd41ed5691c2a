#pragma once

#include "commands/peer/p2p/state.h"

// The page's commands for the link to the user's phones: switching it on and off, setting the
// authorized phones, showing the status, and sending messages.
namespace desktop_lib::commands::p2p {

using korvel_p2p::wire::AddrRecord;

// A connected phone and the current state of its connection.
struct SessionLinkInfo {
    std::string peer;
    std::string label;
    std::string app_version;
    std::uint32_t protocol = 0;
    std::int64_t connected_at_ms = 0;
    telemetry::PathKind path = telemetry::PathKind::unknown;
    std::optional<std::uint64_t> rtt_ms;
    std::uint64_t tx_bytes = 0;
    std::uint64_t rx_bytes = 0;
    std::uint64_t lost_packets = 0;
    std::uint64_t paths_open = 0;

    static constexpr auto fields = std::tuple{
        json::required("peer", &SessionLinkInfo::peer),
        json::required("label", &SessionLinkInfo::label),
        json::required("appVersion", &SessionLinkInfo::app_version),
        json::required("protocol", &SessionLinkInfo::protocol),
        json::required("connectedAtMs", &SessionLinkInfo::connected_at_ms),
        json::required("path", &SessionLinkInfo::path),
        json::optional("rttMs", &SessionLinkInfo::rtt_ms),
        json::required("txBytes", &SessionLinkInfo::tx_bytes),
        json::required("rxBytes", &SessionLinkInfo::rx_bytes),
        json::required("lostPackets", &SessionLinkInfo::lost_packets),
        json::required("pathsOpen", &SessionLinkInfo::paths_open),
    };
};

struct P2pStatus {
    bool running = false;
    std::optional<std::string> endpoint_id;
    std::uint64_t connected_count = 0;
    std::uint64_t authorized_count = 0;
    bool grants_usable = false;
    std::optional<std::int64_t> grants_stale_in_ms;
    std::optional<telemetry::NetProfile> profile;
    std::vector<SessionLinkInfo> sessions;
    std::optional<AddrRecord> addr;

    static constexpr auto fields = std::tuple{
        json::required("running", &P2pStatus::running),
        json::optional("endpointId", &P2pStatus::endpoint_id),
        json::required("connectedCount", &P2pStatus::connected_count),
        json::required("authorizedCount", &P2pStatus::authorized_count),
        json::required("grantsUsable", &P2pStatus::grants_usable),
        json::optional("grantsStaleInMs", &P2pStatus::grants_stale_in_ms),
        json::optional("profile", &P2pStatus::profile),
        json::required("sessions", &P2pStatus::sessions),
        json::optional("addr", &P2pStatus::addr),
    };
};
// Callable from any thread. Never blocks.
P2pStatus p2p_status();

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::p2p
