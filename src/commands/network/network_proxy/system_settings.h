#pragma once

#include <optional>
#include <string>
#include <vector>

#include "bridge/commands.h"

namespace desktop_lib::commands::network_proxy {

// The proxy that the desktop's settings name.
struct SystemSettings {
    bool known = false;   // There are such settings here.
    std::string pac_url;  // Of a script that chooses for each address.
    // Fixed proxies, "http://host:port" or "http://user:password@host:port", by what they are for.
    std::string http, https, socks;
    std::vector<std::string> exceptions;
};

// At most a second old.
SystemSettings system_settings();

// The hosts of a list such as "localhost, .example.com".
std::vector<std::string> hosts_in(std::string_view list);

// Whether requests to the address go past the proxy. An exception names a host with all below it,
// an address or a range: "example.com", "*.example.com", "10.0.0.0/8".
bool is_excepted(const std::string& url, const std::vector<std::string>& exceptions);

struct SystemProxyInfo {
    bool probed = false;
    bool pac = false;
    bool fixed = false;
    bool ours = false;  // The script is the one that Korvel itself serves.
    std::optional<std::string> pac_url;

    static constexpr auto fields = std::tuple{
        json::required("probed", &SystemProxyInfo::probed),
        json::required("pac", &SystemProxyInfo::pac),
        json::required("fixed", &SystemProxyInfo::fixed),
        json::required("ours", &SystemProxyInfo::ours),
        json::optional("pacUrl", &SystemProxyInfo::pac_url),
    };
};

// As it is now.
SystemProxyInfo system_proxy_info();

}  // namespace desktop_lib::commands::network_proxy
