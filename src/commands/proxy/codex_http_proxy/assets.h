#pragma once

#include <map>

#include "commands/proxy/codex_http_proxy/gateway.h"
#include "commands/proxy/codex_http_proxy/request.h"

// Assets are pictures and files inside of requests. Codex sends all of a thread's assets with every
// request. So the proxy uploads each one to Korvel's service once, and then sends only its address.
namespace desktop_lib::commands::codex_http_proxy {

struct StoredAsset {
    std::string url;
    std::uint64_t bytes = 0;
    std::uint64_t created_ms = 0;

    // Returns whether `url` can still be used. Korvel's service deletes each asset after a day.
    bool is_usable() const;
};

// The assets that were uploaded since the proxy started. A key consists of kind, type and digest.
class StoredAssets {
 public:
    std::optional<StoredAsset> find(const std::string& key) const;
    void add(const std::string& key, StoredAsset asset);

    // Keeps requests from uploading anything for five minutes. Call this if the storage can't be
    // reached: each further attempt would delay a request by up to a minute.
    void pause_uploads();
    // Returns false during that pause.
    bool accepts_uploads() const;

 private:
    times::Steady paused_until_;
    std::map<std::string, StoredAsset> assets_;
};

// Uploads the pictures and files in a request, and replaces them with their addresses. What can't
// be uploaded stays in the request. Notes the number and size of the replaced ones in
// `running.known`, for the request log. Never throws.
Task<void> replace_assets_with_urls(ProxyShared& proxy, const ProxyUpstreamConfig& upstream,
                                    const GatewayCaps& caps, Content& content,
                                    EndEventGuard& running);

}  // namespace desktop_lib::commands::codex_http_proxy
