#pragma once

#include <unordered_map>

#include "commands/proxy/codex_http_proxy/request.h"
#include "net/http_client.h"

// When a conversation goes on with another service, that refuses what only the last one can read.
// Codex sends it again with every request.
namespace desktop_lib::commands::codex_http_proxy {

// What services have refused in this run of the proxy, and what they get in its place.
class RefusedItems {
 public:
    // A service is known by its key: with another account it can't read its own either.
    std::vector<json::Outline::Change> changes_for(const std::string& key,
                                                   const json::Outline& request) const;
    // The service has refused the request. False when nothing in it can be the reason. `answers`
    // are as in codex_rollout::readable.
    bool learn(const std::string& key, const json::Outline& request,
               const std::deque<std::string>& answers);

 private:
    std::unordered_map<std::size_t, std::string> readable_;
};

// Changes a conversation so that the service can read it, as far as is known.
Task<void> make_readable(ProxyShared& proxy, const std::string& key, Content& conversation);

// Whether the service has refused a conversation for items that it will get in another form now.
Task<bool> learn_from_refusal(ProxyShared& proxy, const TurnMetadata& turn, const std::string& key,
                              const http::Body& conversation,
                              std::unique_ptr<http::Stream>& answer);

}  // namespace desktop_lib::commands::codex_http_proxy
