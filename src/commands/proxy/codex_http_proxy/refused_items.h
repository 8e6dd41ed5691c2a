#pragma once

#include <unordered_map>

#include "commands/proxy/codex_http_proxy/request.h"
#include "net/http_client.h"

// Some items of a conversation are encrypted, such as the model's reasoning (see sealed_items.h).
// When a thread continues with another service, that service refuses the items that it can't
// decrypt. Codex sends them with every request, so the proxy remembers them, and removes them or
// replaces them with readable text.
namespace desktop_lib::commands::codex_http_proxy {

// The items that services have refused since the proxy started, and what replaces them.
class RefusedItems {
 public:
    // Returns the replacements for items in this request that the service has refused before. `key`
    // is the service's API key, because a service can't even decrypt its own items if they belong
    // to another account.
    std::vector<json::Outline::Change> changes_for(const std::string& key,
                                                   const json::Outline& request) const;
    // Remembers the items because of which the service may have refused this request. Returns false
    // if there are none. For `answers`, see codex_rollout::readable.
    bool learn(const std::string& key, const json::Outline& request,
               const std::deque<std::string>& answers);

 private:
    std::unordered_map<std::size_t, std::string> readable_;
};

// Looks for encrypted items that the service has refused in earlier requests, and replaces them
// with text that every service can read.
Task<void> make_readable(ProxyShared& proxy, const std::string& key, Content& conversation);

// Returns whether the service has refused the request because of encrypted items that
// `make_readable` can replace from now on. If so, the caller should send the request again.
Task<bool> learn_from_refusal(ProxyShared& proxy, const TurnMetadata& turn, const std::string& key,
                              const http::Body& conversation,
                              std::unique_ptr<http::Stream>& response);

}  // namespace desktop_lib::commands::codex_http_proxy
