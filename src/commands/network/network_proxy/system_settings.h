#pragma once

#include <optional>
#include <string>
#include <vector>

#include "bridge/commands.h"

namespace desktop_lib::commands::network_proxy {

// The proxy settings of the desktop.
struct SystemSettings {
    bool known = false;   // False if the desktop has no such settings.
    std::string pac_url;  // The address of a proxy script.
    // Fixed proxies for each kind of request, such as "http://host:port" or
    // "http://user:password@host:port". Empty if there is none.
    std::string http, https, socks;
    std::vector<std::string> exceptions;
};

// Returns the settings, which may be up to a second old.
SystemSettings system_settings();

// Returns the hosts in a list such as "localhost, .example.com".
std::vector<std::string> hosts_in(std::string_view list);

// Returns whether one of the exceptions lets requests to this address go without a proxy. An
// exception is a host, which includes its subdomains, an address or a range: "example.com",
// "*.example.com", "10.0.0.0/8".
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

// Returns the current settings. Unlike `system_settings`, never returns old ones.
SystemProxyInfo system_proxy_info();

}  // namespace desktop_lib::commands::network_proxy
