#include "commands/proxy/codex_http_proxy/server.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/log.h"
#include "commands/codex/configuration/auth.h"
#include "commands/codex/home.h"
#include "commands/codex/relay/relay.h"
#include "commands/network/network_proxy/network_proxy.h"
#include "commands/network/port_keeper.h"
#include "commands/proxy/codex_http_proxy/forwarding.h"
#include "commands/proxy/codex_http_proxy/relay_probe.h"
#include "commands/proxy/codex_http_proxy/shared.h"
#include "commands/proxy/codex_proxy_log.h"
#include "net/held_ports.h"

namespace desktop_lib::commands::codex_http_proxy {

using namespace std::chrono_literals;

namespace {

constexpr std::uint16_t usual_port = 43127;

struct ProxyServer {
    std::shared_ptr<ProxyShared> shared;
    std::unique_ptr<http::Server> server;
    Running gateway_watch, catalog_reminder;
};

// Held from the beginning to the end of each start and stop, so that these never overlap. Locked
// before `state`.
std::mutex& lifecycle() {
    static std::mutex mutex;
    return mutex;
}

Guarded<std::optional<ProxyServer>>& state() {
    static Guarded<std::optional<ProxyServer>> server;
    return server;
}

// Whether the proxy is running. The window's thread must not wait for `state`, which is locked
// while the proxy starts, so it reads this variable instead.
std::atomic<bool> running = false;

// ---- The port and token that Codex knows

// Whether another user has had the proxy's port. That user may know what Codex has sent there,
// including the token.
std::atomic<bool> port_was_taken = false;

// The port and token that Codex knows. Codex reads them only when it starts, so they must stay the
// same when the proxy restarts. We keep them in a file of our own, because they are removed from
// Codex's files when the user switches Korvel's model service off.
struct KnownToCodex {
    std::uint16_t port = 0;
    std::string token;  // Empty if another user may know it, so that Codex needs a new one.

    bool operator==(const KnownToCodex&) const = default;

    static constexpr auto fields = std::tuple{
        json::required("port", &KnownToCodex::port),
        json::required("token", &KnownToCodex::token),
    };
};

std::filesystem::path known_file(const App& app) {
    return app.folders().data / "codex-proxy.json";
}

KnownToCodex known_to_codex(const App& app) {
    try {
        const auto text = files::read_if_exists(known_file(app));
        return text ? json::read<KnownToCodex>(*text) : KnownToCodex();
    } catch (const Failure&) {
        return {};
    }
}

void remember(const App& app, const KnownToCodex& known) {
    if (known == known_to_codex(app)) return;
    try {
        files::write_atomic(known_file(app), json::to_text(known));
    } catch (const Failure& failure) {
        log_line("[codex-proxy] the port and token can't be saved: {}", failure.message());
    }
}

std::string new_local_token() {
    return std::string(codex::local_token_start) + crypto::new_token();
}

std::string local_token(const App* app) {
    if (port_was_taken) return new_local_token();
    const auto given = codex::auth_field("OPENAI_API_KEY").value_or("");
    if (codex::is_local_token(given)) return given;
    const auto kept = app ? known_to_codex(*app).token : "";
    return codex::is_local_token(kept) ? kept : new_local_token();
}

// ---- The server

Task<void> respond_health(ProxyShared& proxy, http::Exchange& exchange) {
    const json::Object health{
        {"generation", proxy.generation},
        {"ok", true},
        {"upstreamConfigured", proxy.upstream.with([](auto& upstream) { return !!upstream; })}};
    co_await exchange.respond(200, {{"content-type", "application/json"}}, json::write(health));
}

http::Handler routes(std::shared_ptr<ProxyShared> proxy) {
    http::Router router;
    router.add("GET", "/healthz", [proxy](http::Exchange& exchange, const auto&) {
        return respond_health(*proxy, exchange);
    });
    router.add("*", "/v1/{*rest}", [proxy](http::Exchange& exchange, const auto&) {
        return forward(*proxy, exchange);
    });
    return router;
}

// Listens at this port, for which Codex is set up, or else at any free one. Tries this port three
// times first, because another program may be about to release it.
std::unique_ptr<http::Server> listen(std::uint16_t port, const http::Handler& handler) {
    const auto try_port = [&](std::uint16_t port) {
        return std::make_unique<http::Server>(
            http::ServerOptions{.thread_name = "codex-http-proxy", .port = port}, handler);
    };
    for (int tries = 0; tries < 3; ++tries) {
        if (tries > 0) std::this_thread::sleep_for(300ms);
        try {
            return try_port(port);
        } catch (const Failure&) {
        }
    }
    try {
        return try_port(0);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("绑定本地端口失败: {}", failure.what()));
    }
}

void check_upstream(const StartCodexProxyOptions& options, const char* refusal) {
    if (options.upstream && !codex::is_safe_base_url(options.upstream->base_url)) {
        throw Failure(refusal);
    }
}

CodexProxyStatus status_of(const ProxyServer& server) {
    auto& proxy = *server.shared;
    const auto concurrency = proxy.stats.max_concurrency.load();
    return {.running = true,
            .port = server.server->port(),
            .local_token = proxy.local_token,
            .generation = proxy.generation,
            .upstream_configured = proxy.upstream.with([](auto& upstream) { return !!upstream; }),
            .requests_total = proxy.stats.requests_total,
            .requests_active = proxy.stats.requests_active,
            .max_concurrency = concurrency ? std::optional(concurrency) : std::nullopt};
}

http::ClientOptions client_options() {
    auto options = network_proxy::builder();
    try {
        // If the network settings can't be read, fail now: no request could be sent.
        options.proxy_for("https://localhost");
    } catch (const Failure&) {
        throw Failure("初始化上游连接失败");
    }
    options.connect_timeout = 15s;
    return options;
}

Task<void> remind_of_catalog(App& app) {
    for (;;) {
        co_await sleep_for(300s);
        app.emit(catalog_refresh_due);
    }
}

ProxyServer start(App* app, const StartCodexProxyOptions& options) {
    check_upstream(options, "上游地址不合法，已拒绝启动");
    check_upstream_override(options.upstream_override);
    check_catalog_routes(options.catalog_routes);
    const auto port = options.preferred_port.value_or(usual_port);
    // Without a preferred port, this is the proxy's first start, so Codex hasn't sent anything to
    // the port yet. Otherwise, check whether another user may have received Codex's requests.
    if (options.preferred_port && is_taken_by_other_user(port)) port_was_taken = true;
    auto log = app ? codex_proxy_log::start(app->folders()) : EventLog();
    std::shared_ptr<ProxyShared> proxy(new ProxyShared{.sink = EventSink(app, std::move(log)),
                                                       .local_token = local_token(app),
                                                       .generation = crypto::new_plain_uuid(),
                                                       .client = http::Client(client_options())});
    // Codex may send requests as soon as the proxy listens, so set all upstreams before that.
    proxy->upstream.with([&](auto& upstream) { upstream = options.upstream; });
    proxy->upstream_override.with([&](auto& chosen) { chosen = options.upstream_override; });
    proxy->catalog_routes.with([&](auto& routes) { routes = options.catalog_routes; });
    try {
        auto server = listen(port, routes(proxy));
        if (app) {
            remember(*app, {server->port(), proxy->local_token});
            port_keeper::renew(*app);
        }
        auto& tasks = Runtime::shared();
        return {.shared = proxy,
                .server = std::move(server),
                .gateway_watch = tasks.start(caps_probe_loop(*proxy)),
                .catalog_reminder = app ? tasks.start(remind_of_catalog(*app)) : Running()};
    } catch (const std::system_error& error) {
        throw Failure(fmt::format("启动代理线程失败: {}", error.what()));
    }
}

}  // namespace

CodexProxyStatus start_codex_proxy(App* app, const StartCodexProxyOptions& options) {
    const std::scoped_lock alone(lifecycle());
    return state().with([&](auto& server) {
        if (!server) {
            server = start(app, options);
            running = true;
        } else if (options.upstream) {
            check_upstream(options, "上游地址不合法，已拒绝更新");
            server->shared->upstream.with([&](auto& upstream) { upstream = options.upstream; });
        }
        return status_of(*server);
    });
}

void stop_codex_proxy() {
    const std::scoped_lock alone(lifecycle());
    auto server = state().with([](auto& server) {
        running = false;
        return std::exchange(server, std::nullopt);
    });
    if (server && !server->server->stop(2s)) {
        log_line("[codex-proxy] drain deadline reached; cancelling active connections");
    }
}

CodexProxyStatus codex_proxy_status() {
    return state().with(
        [](auto& server) { return server ? status_of(*server) : CodexProxyStatus(); });
}

bool is_running() {
    return running;
}

std::shared_ptr<ProxyShared> running_proxy() {
    return state().with([](auto& server) { return server ? server->shared : nullptr; });
}

// ---- Commands

namespace {

// Another user has the port that Codex knows. Makes Codex work with the user's own settings again,
// so that it sends nothing more there. If that fails, for example because the disk is full, tries
// again until it succeeds or the other user has left the port.
Task<void> keep_codex_from(std::uint16_t port, std::promise<void> done) {
    bool is_logged = false;
    const auto try_to_clear = [&] {
        try {
            if (!hold_port(port)) codex::clear_relay_config_at(port);
            return true;
        } catch (const Failure& failure) {
            if (!std::exchange(is_logged, true)) {
                log_line("[codex-proxy] another user may receive Codex's requests: {}",
                         failure.message());
            }
            return false;
        }
    };
    while (!co_await blocking(try_to_clear)) co_await sleep_for(500ms);
    done.set_value();
}

}  // namespace

// Codex may send requests to the proxy's port before the proxy runs. So reserve the port early,
// before another user of this computer could take it and receive these requests.
void on_start(App& app) {
    const auto [port, token] = known_to_codex(app);
    if (port == 0) return;
    const bool is_taken = !hold_port(port);
    port_was_taken = is_taken || token.empty();
    if (!is_taken) return;
    // Korvel may end before the service starts with a new token. So make sure that the next start
    // of Korvel doesn't use the old one again.
    remember(app, {port, ""});
    // Codex gets another port when the service starts. Don't wait for that, because the service
    // can't start without a network.
    std::promise<void> done;
    const auto cleared = done.get_future();
    app.background().start(keep_codex_from(port, std::move(done)));
    // The tray and the page are about to read Codex's configuration, so let them find the new one.
    // But don't delay them for long: the user may have many conversations that have to be moved.
    cleared.wait_for(1s);
}

void on_exit(App&) {
    stop_codex_proxy();
}

void add_commands(Commands& commands) {
    // The page calls this to warn the user. Reset `port_was_taken`, so that it warns only once.
    commands.in_background("codex_port_was_taken", [] { return port_was_taken.exchange(false); });
    commands.in_background(
        "start_codex_proxy",
        [](App& app, const std::optional<StartCodexProxyOptions>& options) {
            return start_codex_proxy(&app, options.value_or(StartCodexProxyOptions()));
        },
        "options");
    commands.set_unexpected_error_text("start_codex_proxy", "启动代理任务失败: {}");
    commands.in_background("stop_codex_proxy_cmd", stop_codex_proxy);
    commands.set_unexpected_error_text("stop_codex_proxy_cmd", "停止代理任务失败: {}");
    commands.in_order("codex_proxy_status", codex_proxy_status);

    commands.in_order("update_codex_proxy_upstream", update_codex_proxy_upstream, "config");
    commands.in_order("set_codex_proxy_upstream_override", set_codex_proxy_upstream_override,
                      "config");
    commands.in_order("set_codex_catalog_routes", set_codex_catalog_routes, "routes");

    commands.in_order("codex_proxy_recent_events", codex_proxy_recent_events);
    commands.event(proxy_event);
    commands.event(gate_event);
    commands.event(catalog_refresh_due);
    commands.in_background("probe_relay_via_proxy", probe_relay_via_proxy, "model");
}

}  // namespace desktop_lib::commands::codex_http_proxy
