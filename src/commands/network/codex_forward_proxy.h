#pragma once

#include "bridge/app.h"

// A proxy on this computer through which other applications reach OpenAI and ChatGPT. It leads
// their connections through one of Korvel's servers on the Internet. It also serves a proxy
// auto-configuration script, which makes applications use this proxy.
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

// Starts the proxy, or restarts it with the new configuration. Returns its port. Blocks.
std::uint16_t start_forward_proxy(const TunnelConfig& config,
                                  std::optional<std::uint16_t> port = {});
// Stops the proxy and restores the desktop's proxy setting. Returns false if the setting could not
// be restored. Blocks.
bool stop_forward_proxy();

// Returns how many connections the proxy has made since it was started.
std::uint64_t tunnel_count();

void on_exit(App& app);

}  // namespace desktop_lib::commands::codex_forward_proxy
