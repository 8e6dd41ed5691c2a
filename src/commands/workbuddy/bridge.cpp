#include "commands/workbuddy/bridge.h"

#include "base/crypto.h"
#include "base/text.h"
#include "commands/workbuddy/endpoint.h"
#include "net/http_server.h"

namespace desktop_lib::commands::workbuddy {

namespace {

// Runs from its first start until the process ends.
std::unique_ptr<http::Server>& listener() {
    static auto& server = *new std::unique_ptr<http::Server>;
    return server;
}

bool serves(const Settings& settings, const std::string& owner) {
    const auto* account = settings.account_of(owner);
    const auto ledger = account ? ledger_at(account->directory) : std::nullopt;
    return ledger && same_owner(*ledger, settings.installation_id, owner) &&
           !ledger->bindings.empty();
}

}  // namespace

Path settings_path(const App& app) {
    or_fail("无法创建应用数据目录。", [&] { files::make_folders(app.folders().data); });
    return app.folders().data / "workbuddy.json";
}

Settings settings_at(const Path& path) {
    const auto text = read_bytes(path);
    if (!text) return {.installation_id = crypto::new_uuid()};
    auto settings = or_fail(malformed_text, [&] { return json::read<Settings>(*text); });
    if (settings.version != 1) throw Failure("接入配置版本暂不支持，请更新 Korvel。");
    return settings;
}

void write_settings(const App& app, const Settings& settings) {
    write_json(settings_path(app), json::encode(settings));
}

Guarded<Active>& active() {
    static Guarded<Active> active;
    return active;
}

TaskMutex& command_lock() {
    static TaskMutex lock;
    return lock;
}

std::uint16_t listener_port() {
    return listener() ? listener()->port() : 0;
}

void ensure_listener(App& app, Settings& settings) {
    if (listener()) {
        settings.port = listener()->port();
        return;
    }
    auto server = or_fail("WorkBuddy 接入端口无法使用，请退出占用该端口的程序后重试。", [&] {
        return std::make_unique<http::Server>(
            http::ServerOptions{.thread_name = "workbuddy", .port = settings.port}, endpoint(app));
    });
    settings.port = server->port();
    write_settings(app, settings);
    listener() = std::move(server);
}

void check_owner(const std::string& owner) {
    if (owner.size() > 128 || text::trim(owner).empty() ||
        std::ranges::any_of(text::characters(owner), text::is_control)) {
        throw Failure("请先登录后再配置 WorkBuddy。");
    }
}

Task<Active> current_session(std::string owner) {
    const auto held = co_await command_lock().lock();
    auto session = active().copy();
    if (session.owner != owner) throw Failure(other_session_text);
    co_return session;
}

Task<void> workbuddy_session(App& app, std::optional<std::string> owner,
                             std::optional<std::string> session) {
    const auto held = co_await command_lock().lock();
    active().with([](Active& active) { active = {.generation = active.generation + 1}; });
    if (!owner) co_return;
    check_owner(*owner);
    active().with([&](Active& active) {
        active.owner = owner;
        active.session = session;
    });
    co_await blocking([&] {
        auto settings = settings_at(settings_path(app));
        if (serves(settings, *owner)) ensure_listener(app, settings);
    });
}

}  // namespace desktop_lib::commands::workbuddy
