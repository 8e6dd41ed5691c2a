#pragma once

#include <map>

#include "commands/proxy/codex_http_proxy/gateway.h"
#include "commands/proxy/codex_http_proxy/request.h"

// Pictures and files that requests carry inside. A conversation sends all of them again with every
// turn, so they are put into the gateway's storage once and named by their address from then on.
namespace desktop_lib::commands::codex_http_proxy {

struct StoredAsset {
    std::string url;
    std::uint64_t bytes = 0;
    std::uint64_t created_ms = 0;

    // The storage keeps things for a day.
    bool is_usable() const;
};

// What this run of the proxy has stored, by kind, type and content.
class StoredAssets {
 public:
    std::optional<StoredAsset> find(const std::string& key) const;
    void add(const std::string& key, StoredAsset asset);

 private:
    std::map<std::string, StoredAsset> assets_;
};

// Puts addresses in the place of what the gateway takes, and tells the event how much it was. What
// can't be stored stays as it is: this never fails.
Task<void> replace_assets_with_urls(ProxyShared& proxy, const ProxyUpstreamConfig& upstream,
                                    const GatewayCaps& caps, Content& content,
                                    EndEventGuard& running);

}  // namespace desktop_lib::commands::codex_http_proxy
