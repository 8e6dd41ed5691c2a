#include "commands/codex/app/codex_locale_fix.h"

#include "base/log.h"
#include "base/times.h"
#include "commands/codex/app/codex_app.h"
#include "commands/codex/app/codex_app_restart.h"
#include "commands/network/codex_forward_proxy.h"
#include "commands/network/port_keeper.h"
#include "commands/network/system_proxy.h"

namespace desktop_lib::commands::codex_locale_fix {

using codex_forward_proxy::TunnelConfig;
using namespace std::chrono_literals;

namespace {

enum class LocaleFixStage { checking, proxy, restart, waiting, settling, restoring };
constexpr auto json_names(LocaleFixStage) {
    using enum LocaleFixStage;
    return std::array{json::named("checking", checking), json::named("proxy", proxy),
                      json::named("restart", restart),   json::named("waiting", waiting),
                      json::named("settling", settling), json::named("restoring", restoring)};
}

struct StageEvent {
    LocaleFixStage stage;

    static constexpr auto fields = std::tuple{json::required("stage", &StageEvent::stage)};
};
constexpr Event<StageEvent> stage_event{"codex-locale-fix"};

struct LocaleFixOutcome {
    bool ok = false;
    std::optional<std::string> reason;
    std::vector<DetectedItem> detected;
    std::optional<std::string> system_proxy_reason;
    bool can_override = false;
    bool awaiting_confirmation = false;  // The proxy keeps running until the user confirms.

    static constexpr auto fields = std::tuple{
        json::required("ok", &LocaleFixOutcome::ok),
        json::optional("reason", &LocaleFixOutcome::reason),
        json::required("detected", &LocaleFixOutcome::detected),
        json::optional("systemProxyReason", &LocaleFixOutcome::system_proxy_reason),
        json::required("canOverride", &LocaleFixOutcome::can_override),
        json::required("awaitingConfirmation", &LocaleFixOutcome::awaiting_confirmation),
    };
};

// Waits until Codex's application has loaded its page through our proxy. Returns false if it
// doesn't use the proxy.
bool wait_for_traffic(App& app) {
    constexpr std::chrono::milliseconds patience = 60s, quiet = 5s, look = 250ms;
    const auto start = times::steady_now();
    while (codex_forward_proxy::tunnel_count() == 0) {
        if (times::steady_now() - start > patience) return false;
        std::this_thread::sleep_for(look);
    }
    app.emit(stage_event, {LocaleFixStage::settling});
    auto seen = codex_forward_proxy::tunnel_count();
    for (auto since = times::steady_now(); times::steady_now() - since < quiet;) {
        std::this_thread::sleep_for(look);
        const auto now = codex_forward_proxy::tunnel_count();
        if (now != std::exchange(seen, now)) since = times::steady_now();
    }
    return true;
}

// Restarts Codex's desktop application, so that it loads its page in the user's language. Returns
// the reason why that has failed, or nothing if it has worked.
std::optional<std::string> run(App& app, const std::filesystem::path& bundle) {
    app.emit(stage_event, {LocaleFixStage::restart});
    if (!codex_app_restart::restart_codex_app(bundle).reconnected) return "restart_failed";
    app.emit(stage_event, {LocaleFixStage::waiting});
    return wait_for_traffic(app) ? std::nullopt : std::optional<std::string>("no_traffic");
}

LocaleFixOutcome fix(App& app, const TunnelConfig& config,
                     const std::optional<std::string>& acknowledged) {
    static std::mutex running;
    const std::unique_lock lock(running, std::try_to_lock);
    if (!lock) return {.reason = "proxy_not_applied", .system_proxy_reason = "busy"};

    app.emit(stage_event, {LocaleFixStage::checking});
    const auto bundle = codex_app::installed_app_path();
    if (!bundle) return {.reason = "not_installed"};
    // The proxy of an earlier language fix may still be running. Stop it, or `preflight` would find
    // a proxy and refuse the new fix.
    if (!codex_forward_proxy::stop_forward_proxy()) return {.reason = "restore_failed"};
    auto found = preflight();
    if (found.reason && found.reason != acknowledged) {
        return {.reason = "proxy_not_applied",
                .detected = std::move(found.detected),
                .system_proxy_reason = found.reason,
                .can_override = true};
    }

    app.emit(stage_event, {LocaleFixStage::proxy});
    const auto port = codex_forward_proxy::start_forward_proxy(config);
    port_keeper::renew(app);
    const auto script = fmt::format("http://127.0.0.1:{}/korvel-proxy.pac", port);
    if (auto problem = system_proxy::lease(script)) {
        codex_forward_proxy::stop_forward_proxy();
        return {.reason = "proxy_not_applied", .system_proxy_reason = std::move(problem)};
    }
    std::optional<std::string> reason;
    try {
        reason = run(app, *bundle);
    } catch (const Failure& failure) {
        log_line("[codex-restart] {}", failure.message());
        reason = "restart_failed";
    }
    if (!reason) return {.ok = true, .awaiting_confirmation = true};

    app.emit(stage_event, {LocaleFixStage::restoring});
    if (!codex_forward_proxy::stop_forward_proxy()) reason = "restore_failed";
    return {.reason = std::move(reason)};
}

void finish() {
    if (!codex_forward_proxy::stop_forward_proxy()) throw Failure("恢复系统代理失败");
}

}  // namespace

void add_commands(Commands& commands) {
    commands.in_background("fix_codex_locale", fix, "config", "acknowledgedPreflightReason");
    commands.set_unexpected_error_text("fix_codex_locale", "修复任务失败: {}");
    commands.in_background("finish_codex_locale_fix", finish);
    commands.set_unexpected_error_text("finish_codex_locale_fix", "结束修复任务失败: {}");
    commands.event(stage_event);
}

}  // namespace desktop_lib::commands::codex_locale_fix
