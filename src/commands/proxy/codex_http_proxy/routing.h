#pragma once

#include <list>

#include "base/times.h"
#include "commands/proxy/codex_http_proxy/upstreams.h"
#include "net/http.h"

// Chooses the upstream of a request by the name of its model, such as "<route>--<model>". Requests
// for pictures and searches usually have no such name, so they go to the upstream that their thread
// used last.
namespace desktop_lib::commands::codex_http_proxy {

struct ProxyShared;
struct IncomingRequest;

// What Codex says about a request in the header "x-codex-turn-metadata": to which thread and turn
// it belongs, and what it is for.
struct TurnMetadata {
    std::optional<std::string> thread_id, turn_id;
    std::optional<std::string> request_kind;  // "turn", "compaction", "prewarm"
};
TurnMetadata turn_metadata(const http::Headers& headers);

// Returns a short text that stands for the thread in logs, where its id must not be.
std::optional<std::string> thread_hash(const TurnMetadata& turn);

// Remembers which upstream each thread and each turn used last. Forgets the oldest ones.
class SessionRoutes {
 public:
    using RouteKey = std::optional<std::string>;  // Nothing stands for the default upstream.

    SessionRoutes() = default;
    // `by_key_` points into `entries_`, so this can't be copied.
    SessionRoutes(const SessionRoutes&) = delete;

    void remember(const std::string& key, RouteKey route_key);
    void forget_old();
    // Returns null if no route is known for the key.
    const RouteKey* find(const std::string& key) const;

 private:
    struct Entry {
        std::string key;
        RouteKey route_key;
        times::Steady written_at;
    };
    std::list<Entry> entries_;  // The oldest first.
    std::unordered_map<std::string_view, std::list<Entry>::iterator> by_key_;
};

struct RouteDecision {
    enum class Kind {
        none,          // No special rule.
        session,       // Use the upstream of the thread's last request to a model.
        image_turn,    // Use the upstream of the turn that needs the picture.
        unassociated,  // Use the default upstream, because the thread or turn is unknown.
        unavailable,
    };
    Kind kind = Kind::none;
    std::optional<ProxyUpstreamConfig> upstream = std::nullopt;  // Nothing: the default upstream.
    std::string message = {};                                    // Why no upstream is available.
};

// Chooses the upstream for a request for a picture or a search: the one that the thread's last
// request to a model used. For this, remembers the upstream of each request to a model.
RouteDecision resolve_route(ProxyShared& proxy, const IncomingRequest& request,
                            const std::optional<CatalogMatch>& match);

}  // namespace desktop_lib::commands::codex_http_proxy
