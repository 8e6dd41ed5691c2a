#include "commands/peer/presence.h"

#include "base/times.h"
#include "commands/network/network_proxy/network_proxy.h"
#include "commands/network/network_route/network_route.h"
#include "commands/peer/p2p/p2p.h"
#include "deployment.h"

namespace desktop_lib::commands::presence {

using namespace std::chrono_literals;

namespace {

struct PresencePayload {
    bool remote_control_enabled = false;
    bool zelvo_running = false;
    std::optional<json::Value> capabilities;

    static constexpr auto fields = std::tuple{
        json::required("remoteControlEnabled", &PresencePayload::remote_control_enabled),
        json::required("zelvoRunning", &PresencePayload::zelvo_running),
        json::optional("capabilities", &PresencePayload::capabilities),
    };
};

struct PresenceState {
    std::optional<std::string> token;  // None if no user is signed in.
    PresencePayload payload;
};
Guarded<PresenceState>& state() {
    static Guarded<PresenceState> state({}, "心跳状态锁异常");
    return state;
}

// Notify this to send a heartbeat at once.
Wakeup& kick() {
    static Wakeup wakeup;
    return wakeup;
}

enum class HeartbeatOutcome { success, unauthorized, failure };
constexpr auto json_names(HeartbeatOutcome) {
    using enum HeartbeatOutcome;
    return std::array{json::named("success", success), json::named("unauthorized", unauthorized),
                      json::named("failure", failure)};
}

struct PresenceEvent {
    HeartbeatOutcome kind = HeartbeatOutcome::failure;
    std::int64_t at_ms = 0;
    std::int64_t sample_started_ms = 0;
    std::string origin;
    bool used_backup = false;
    std::optional<std::int64_t> latency_ms;
    std::optional<std::string> cause;
    std::optional<std::string> code;

    static constexpr auto fields = std::tuple{
        json::required("kind", &PresenceEvent::kind),
        json::required("atMs", &PresenceEvent::at_ms),
        json::required("sampleStartedMs", &PresenceEvent::sample_started_ms),
        json::required("origin", &PresenceEvent::origin),
        json::required("usedBackup", &PresenceEvent::used_backup),
        json::optional("latencyMs", &PresenceEvent::latency_ms),
        json::optional("cause", &PresenceEvent::cause),
        json::optional("code", &PresenceEvent::code),
    };
};
constexpr Event<PresenceEvent> heartbeat_event{"presence-heartbeat"};

const http::Client& client() {
    static const http::Client client([] {
        auto options = network_proxy::builder();
        options.timeout = 10s;
        options.user_agent = fmt::format("Korvel/{}", deployment::version);
        return options;
    }());
    return client;
}

std::string body_of(const PresencePayload& payload) {
    json::Object body{{"remoteControlEnabled", payload.remote_control_enabled}};
    if (payload.zelvo_running) {
        try {
            if (const auto status = p2p::p2p_status(); status.running && status.addr) {
                body.set("p2p", json::Object{{"addr", status.addr->to_json()},
                                             {"capabilities", json::encode(payload.capabilities)}});
            }
        } catch (const Failure&) {
            // Send the heartbeat without the address at which phones reach this computer. The
            // account service still learns that the computer is online.
        }
    }
    return json::write(body, json::Keys::sorted);
}

// Returns the error code of a refused heartbeat, or nothing if the response has none.
Task<std::optional<std::string>> refusal_code(http::Stream& response) {
    try {
        const auto text = co_await http::read_whole(response, 64 << 10);
        const auto body = json::try_parse(text).value_or(json::Value());
        if (const auto* code = body["error"]["code"].string()) co_return *code;
    } catch (const http::RequestError&) {
        // The response can't be read, so return no code.
    }
    co_return std::nullopt;
}

// Sends one heartbeat and returns its outcome. Network errors become events of the kind "failure".
Task<PresenceEvent> try_once(AuthSnapshot auth, std::string body, bool used_backup) {
    PresenceEvent event{
        .sample_started_ms = times::now_ms(), .origin = auth.origin, .used_backup = used_backup};
    auto headers = auth.headers();
    headers.add("content-type", "application/json");
    const auto start = times::steady_now();
    try {
        const auto response =
            co_await client().open({.method = "POST",
                                    .url = auth.origin + "/api/account/devices/presence",
                                    .headers = std::move(headers),
                                    .body = http::body_of(std::move(body))});
        const auto latency =
            std::chrono::duration_cast<std::chrono::milliseconds>(times::steady_now() - start);
        if (response->status == 401 || response->status == 403) {
            event.kind = HeartbeatOutcome::unauthorized;
            event.code = co_await refusal_code(*response);
        } else {
            event.kind = HeartbeatOutcome::success;
            if (response->status / 100 == 2) event.latency_ms = latency.count();
        }
    } catch (const http::RequestError& error) {
        event.cause = network_route::cause_of(error);
    }
    event.at_ms = times::now_ms();
    co_return event;
}

Task<void> send_heartbeat(App& app) {
    const auto now = state().copy();
    if (!now.token) co_return;
    const auto body = body_of(now.payload);
    const auto route = network_route::request_route();
    if (!route) co_return;

    auto event = co_await try_once({*now.token, route->origin}, body, false);
    if (event.kind == HeartbeatOutcome::failure) {
        std::optional<std::string> backup;
        try {
            backup = co_await network_route::fallback(app, *route);
        } catch (const Failure&) {
            // The search for another route has failed, so report why the first heartbeat failed.
        }
        if (backup) event = co_await try_once({*now.token, *backup}, body, true);
    }
    app.emit(heartbeat_event, event);
}

Task<void> keep_sending(App& app) {
    while (true) {
        co_await within(25s, kick().wait());
        try {
            co_await send_heartbeat(app);
        } catch (const Failure&) {
            // After an earlier exception, the token may be half-changed, so send no heartbeat. The
            // page learns of the problem from its next command, which fails, too.
        }
    }
}

// ---- Commands

void start(const std::string& token, const PresencePayload& payload) {
    if (!network_route::origin()) throw Failure("线路尚未初始化");
    state().with([&](PresenceState& state) { state = {token, payload}; });
    kick().notify();
}

void update(const PresencePayload& payload, bool immediate) {
    state().with([&](PresenceState& state) { state.payload = payload; });
    if (immediate) kick().notify();
}

void stop() {
    state().with([](PresenceState& state) { state.token.reset(); });
}

}  // namespace

http::Headers AuthSnapshot::headers() const {
    http::Headers headers{{"authorization", "Bearer " + token}};
    for (const auto& [name, value] : network_route::client_headers()) headers.add(name, value);
    return headers;
}

std::optional<AuthSnapshot> auth_snapshot() {
    try {
        const auto token = state().with([](const PresenceState& state) { return state.token; });
        const auto origin = network_route::origin();
        if (token && origin) return AuthSnapshot{*token, *origin};
    } catch (const Failure&) {
        // After an earlier exception, the token may be half-changed, so behave as if no user were
        // signed in.
    }
    return std::nullopt;
}

void on_start(App& app) {
    app.background().start(keep_sending(app));
}

void add_commands(Commands& commands) {
    commands.in_order("presence_heartbeat_start", start, "token", "payload");
    commands.in_order("presence_heartbeat_update", update, "payload", "immediate");
    commands.in_order("presence_heartbeat_stop", stop);
    commands.event(heartbeat_event);
}

}  // namespace desktop_lib::commands::presence
