#include <set>

#include "base/files.h"
#include "base/paths.h"
#include "base/processes.h"
#include "base/text.h"
#include "base/url.h"
#include "commands/codex/app/codex_locale_fix.h"
#include "commands/network/network_proxy/system_settings.h"
#include "deployment.h"
#include "net/http_client.h"

namespace desktop_lib::commands::codex_locale_fix {

using namespace std::chrono_literals;

namespace {

constexpr std::array proxy_programs = {"clash",    "clash-meta", "clash-verge", "mihomo",  "v2ray",
                                       "xray",     "sing-box",   "ss-local",    "sslocal", "trojan",
                                       "hysteria", "naive",      "v2raya",      "nekoray"};

void find_system_proxy(Preflight& found) {
    const auto info = network_proxy::system_proxy_info();
    if (info.ours) found.detected.push_back({"existing_korvel_proxy"});
    if (info.pac && !info.ours) found.detected.push_back({"system_pac", info.pac_url});
    if (info.fixed) found.detected.push_back({"system_fixed_proxy"});
    for (const auto* name : {"HTTPS_PROXY", "https_proxy", "ALL_PROXY", "all_proxy"}) {
        const auto* value = std::getenv(name);
        if (value && *value) found.detected.push_back({"proxy_environment", name});
    }
    if (!found.detected.empty()) found.reason = "foreign_proxy";
}

// Looks for running proxy programs by their names.
void find_programs(Preflight& found) {
    std::set<std::string> names;
    for (const auto process : processes::all()) {
        const auto name = text::lower_ascii(processes::name_of(process));
        if (std::ranges::count(proxy_programs, name) > 0) names.insert(name);
    }
    for (const auto& name : names) found.detected.push_back({"proxy_software", name});
    if (!names.empty() && !found.reason) found.reason = "proxy_software";
}

void find_virtual_networks(Preflight& found) {
    for (const auto& network : files::entries("/sys/class/net")) {
        const auto name = paths::name_of(network).value_or("");
        const bool tunnel = files::is_file(network / "tun_flags") || name.starts_with("wg");
        std::string state;
        try {
            state = files::read(network / "operstate", 64);
        } catch (const Failure&) {
            // If the state can't be read, the network counts as down.
        }
        if (!tunnel || text::trim(state) == "down" || state.empty()) continue;
        found.detected.push_back({"virtual_network", name});
        if (!found.reason) found.reason = "virtual_network";
    }
}

// If ChatGPT can be reached, adds a reason against the language fix, which isn't needed then.
void check_reachability(Preflight& found) {
    const auto address = deployment::outside(deployment::chatgpt);
    try {
        http::Client({.connect_timeout = 3s, .timeout = 5s}).fetch_now({.url = address});
        found.detected.push_back({"network_response", Url::parse(address)->host});
        if (!found.reason) found.reason = "network_reachable";
    } catch (const Failure&) {
        // As expected: the language fix is for networks that can't reach ChatGPT.
    }
}

}  // namespace

Preflight preflight() {
    Preflight found;
    find_system_proxy(found);
    try {
        find_programs(found);
        find_virtual_networks(found);
    } catch (const Failure&) {
        found.detected.push_back({"software_inventory_unknown"});
        if (!found.reason) found.reason = "preflight_unknown";
    }
    if (!found.reason) check_reachability(found);
    return found;
}

}  // namespace desktop_lib::commands::codex_locale_fix
