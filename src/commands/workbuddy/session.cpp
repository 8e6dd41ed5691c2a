/*
 * Loads and saves the settings, and holds the two objects that the commands share: the active
 * session and the lock that puts commands in order. The session has its own guard, so it can be
 * read without `command_lock`.
 */
#include "commands/workbuddy/session.h"

#include "base/crypto.h"
#include "base/text.h"

namespace desktop_lib::commands::workbuddy {

Path settings_path(const App& app) {
    or_fail("无法创建应用数据目录。", [&] { files::make_folders(app.folders().data); });
    return app.folders().data / "workbuddy.json";
}

Settings settings_at(const Path& path) {
    const auto text = read_bytes(path);
    // The new id isn't saved here. Until write_settings() stores it, each call returns a different
    // one.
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

void check_owner(const std::string& owner) {
    if (owner.size() > 128 || text::trim(owner).empty() ||
        std::ranges::any_of(text::characters(owner), text::is_control)) {
        throw Failure("请先登录后再配置 WorkBuddy。");
    }
}

// Waits for the lock because signing in clears the session and then fills it in a second step. The
// result is a copy and may be outdated once the lock is released.
Task<Active> current_session(std::string owner) {
    const auto held = co_await command_lock().lock();
    auto session = active().copy();
    if (session.owner != owner) throw Failure(other_session_text);
    co_return session;
}

}  // namespace desktop_lib::commands::workbuddy
