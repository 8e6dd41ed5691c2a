#pragma once

#include "bridge/app.h"

// Leads the desktop's requests to some hosts to the relay service, which makes the connections: a
// proxy on loopback with the script that sends them there.
namespace desktop_lib::commands::codex_forward_proxy {

struct TunnelConfig {
    std::string ws_base;
    std::string auth_token;
    std::string device_id;

    static constexpr auto fields = std::tuple{
        json::required("wsBase", &TunnelConfig::ws_base),
        json::required("authToken", &TunnelConfig::auth_token),
        json::required("deviceId", &TunnelConfig::device_id),
    };
};

// These block. Gives the port; a running proxy gets the new configuration.
std::uint16_t start_forward_proxy(const TunnelConfig& config,
                                  std::optional<std::uint16_t> port = {});
// Gives the desktop's own setting back as well. False when that did not work.
bool stop_forward_proxy();

// How many connections were made since the start.
std::uint64_t tunnel_count();

void on_exit(App& app);

}  // namespace desktop_lib::commands::codex_forward_proxy
