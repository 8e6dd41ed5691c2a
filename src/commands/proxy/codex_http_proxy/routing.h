#pragma once

#include <list>

#include "base/times.h"
#include "commands/proxy/codex_http_proxy/upstreams.h"
#include "net/http.h"

// Which upstream serves a request. A conversation may use several; its requests for pictures and
// searches name none and go where the conversation went last.
namespace desktop_lib::commands::codex_http_proxy {

struct ProxyShared;
struct IncomingRequest;

// What Codex tells about a request's place in the conversation, in the header
// "x-codex-turn-metadata".
struct TurnMetadata {
    std::optional<std::string> thread_id, turn_id;
    std::optional<std::string> request_kind;  // "turn", "compaction", "prewarm"
};
TurnMetadata turn_metadata(const http::Headers& headers);

// By which people tell conversations apart without knowing their ids.
std::optional<std::string> thread_hash(const TurnMetadata& turn);

// The catalog routes that threads and turns used last. The oldest are forgotten.
class SessionRoutes {
 public:
    using RouteKey = std::optional<std::string>;  // Absent: the default upstream.

    SessionRoutes() = default;
    // What finds the entries points into them.
    SessionRoutes(const SessionRoutes&) = delete;

    void remember(const std::string& key, RouteKey route_key);
    void forget_old();
    // Null when nothing is remembered.
    const RouteKey* find(const std::string& key) const;

 private:
    struct Entry {
        std::string key;
        RouteKey route_key;
        times::Steady written_at;
    };
    std::list<Entry> entries_;  // In the order in which they were written.
    std::unordered_map<std::string_view, std::list<Entry>::iterator> by_key_;
};

struct RouteDecision {
    enum class Kind {
        none,          // The rules for all requests hold.
        session,       // As the thread's last response.
        image_turn,    // As the turn that asks for the picture.
        unassociated,  // A tool request that belongs to nothing known.
        unavailable,
    };
    Kind kind = Kind::none;
    std::optional<ProxyUpstreamConfig> upstream = std::nullopt;  // Absent: the default one.
    std::string message = {};                                    // Why it is unavailable.
};

// Decides by what is remembered, and remembers what the request itself says.
RouteDecision resolve_route(ProxyShared& proxy, const IncomingRequest& request,
                            const std::optional<CatalogMatch>& match);

}  // namespace desktop_lib::commands::codex_http_proxy
