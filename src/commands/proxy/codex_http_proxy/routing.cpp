#include "commands/proxy/codex_http_proxy/routing.h"

#include "base/crypto.h"
#include "base/text.h"
#include "commands/codex/catalog/models.h"
#include "commands/codex/rollout/lifecycle.h"
#include "commands/proxy/codex_http_proxy/paths.h"
#include "commands/proxy/codex_http_proxy/request.h"
#include "commands/proxy/codex_http_proxy/shared.h"

namespace desktop_lib::commands::codex_http_proxy {

using namespace std::chrono_literals;

// ---- What the headers say

TurnMetadata turn_metadata(const http::Headers& headers) {
    const auto header = visible_header(headers, "x-codex-turn-metadata");
    const auto metadata = header ? json::try_parse(*header) : std::nullopt;
    if (!metadata) return {};
    const auto text = [&](std::string_view key) {
        const auto* value = (*metadata)[key].string();
        return value ? std::optional(*value) : std::nullopt;
    };
    TurnMetadata turn{.thread_id = text("thread_id"), .turn_id = text("turn_id")};

    const std::string kind(text::trim(text("request_kind").value_or("")));
    const auto may_stand = [](char c) { return (c >= 'a' && c <= 'z') || c == '_'; };
    if (!kind.empty() && kind.size() <= 32 && std::ranges::all_of(kind, may_stand)) {
        turn.request_kind = kind;
    }
    return turn;
}

std::optional<std::string> thread_hash(const TurnMetadata& turn) {
    if (!turn.thread_id || turn.thread_id->empty()) return std::nullopt;
    return codex_rollout::hash_thread_id(*turn.thread_id);
}

namespace {

// Returns the key under which the upstream of a thread or turn is remembered. The key contains a
// hash instead of the id, because ids may be long.
std::optional<std::string> key_of(std::string_view kind, std::string_view identifier) {
    if (identifier.empty() || identifier.size() > 4096) return std::nullopt;
    return fmt::format("{}:{}", kind, crypto::sha256_hex(identifier));
}

std::optional<std::string> thread_key(const IncomingRequest& request) {
    if (request.turn.thread_id) return key_of("thread", *request.turn.thread_id);
    for (const auto* name : {"thread-id", "session-id", "session_id", "conversation_id"}) {
        if (const auto id = visible_header(request.exchange.headers(), name)) {
            return key_of("thread", *id);
        }
    }
    if (!is_search_path(request.path)) return std::nullopt;
    return key_of("thread", request.content.string({"id"}).value_or(""));
}

}  // namespace

// ---- Remembered routes

void SessionRoutes::remember(const std::string& key, RouteKey route_key) {
    constexpr std::size_t most = 4096;
    if (const auto known = by_key_.find(key); known != by_key_.end()) {
        entries_.splice(entries_.end(), entries_, known->second);
        known->second->route_key = std::move(route_key);
        known->second->written_at = times::steady_now();
        return;
    }
    if (entries_.size() >= most) {
        by_key_.erase(entries_.front().key);
        entries_.pop_front();
    }
    entries_.push_back({key, std::move(route_key), times::steady_now()});
    by_key_.emplace(entries_.back().key, std::prev(entries_.end()));
}

void SessionRoutes::forget_old() {
    const auto now = times::steady_now();
    while (!entries_.empty() && now - entries_.front().written_at >= 24h) {
        by_key_.erase(entries_.front().key);
        entries_.pop_front();
    }
}

const SessionRoutes::RouteKey* SessionRoutes::find(const std::string& key) const {
    const auto known = by_key_.find(key);
    return known == by_key_.end() ? nullptr : &known->second->route_key;
}

// ---- The decision

namespace {

// Remembers which upstream the request's thread and turn use. A turn that the user has begun can
// return a thread to the default upstream. Codex's other requests, such as compactions, can't.
void remember_route(SessionRoutes& sessions, const IncomingRequest& request, bool matched) {
    const bool is_turn = request.turn.request_kind == "turn";
    SessionRoutes::RouteKey route;
    if (matched) route = codex_catalog::decode_slug(*request.model)->relay_key;

    const auto turn = key_of("turn", request.turn.turn_id.value_or(""));
    if (turn && (matched || is_turn)) sessions.remember(*turn, route);
    const auto thread = thread_key(request);
    if (thread && (matched || is_turn || !sessions.find(*thread))) {
        sessions.remember(*thread, route);
    }
}

RouteDecision tool_route(const SessionRoutes& sessions, const IncomingRequest& request,
                         const std::vector<CatalogRoute>& routes) {
    using enum RouteDecision::Kind;
    const auto& headers = request.exchange.headers();
    const bool belongs_to_turn =
        headers.find("x-codex-image-turn-id") && !is_search_path(request.path);
    const auto key =
        belongs_to_turn
            ? key_of("turn", visible_header(headers, "x-codex-image-turn-id").value_or(""))
            : thread_key(request);
    const auto* route_key = key ? sessions.find(*key) : nullptr;
    if (!route_key) return {unassociated};

    const auto kind = belongs_to_turn ? image_turn : session;
    if (!*route_key) return {kind};
    const auto* route = find_route(routes, **route_key);
    if (!route) {
        return {unavailable, {}, "该会话的供应商已移除，请重新选择模型。"};
    }
    return {kind, route->upstream};
}

}  // namespace

RouteDecision resolve_route(ProxyShared& proxy, const IncomingRequest& request,
                            const std::optional<CatalogMatch>& match) {
    if (!is_codex_model_path(request.path)) return {};
    return proxy.catalog_routes.with([&](const auto& routes) -> RouteDecision {
        const auto named =
            request.model ? codex_catalog::decode_slug(*request.model) : std::nullopt;
        if (named && !find_route(routes, named->relay_key)) {
            return {RouteDecision::Kind::unavailable, {}, "该模型的供应商已移除，请重新选择模型。"};
        }
        return proxy.session_routes.with([&](SessionRoutes& sessions) -> RouteDecision {
            sessions.forget_old();
            if (is_responses_path(request.path)) {
                remember_route(sessions, request, match.has_value());
                return {};
            }
            const bool overridden =
                proxy.upstream_override.with([](const auto& config) { return config.has_value(); });
            if (!is_tool_path(request.path) || match || overridden) return {};
            return tool_route(sessions, request, routes);
        });
    });
}

}  // namespace desktop_lib::commands::codex_http_proxy
