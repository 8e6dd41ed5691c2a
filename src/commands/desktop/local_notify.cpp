#include "commands/desktop/local_notify.h"

#include <gio/gio.h>

#include <future>

#include "base/crypto.h"
#include "base/files.h"
#include "base/log.h"
#include "base/process.h"
#include "base/times.h"
#include "deployment.h"
#include "shell/dbus.h"
#include "shell/desktop_entry.h"

namespace desktop_lib::commands::local_notify {

namespace {

enum class NotificationView { overview, announcement, zelvo, recharge, plans, team };
constexpr auto json_names(NotificationView) {
    return std::array{
        json::named("overview", NotificationView::overview),
        json::named("announcement", NotificationView::announcement),
        json::named("zelvo", NotificationView::zelvo),
        json::named("recharge", NotificationView::recharge),
        json::named("plans", NotificationView::plans),
        json::named("team", NotificationView::team),
    };
}

struct TargetFields {
    NotificationView view;
    std::optional<std::string> workspace_id;  // Only for a team, which needs it.

    static constexpr auto fields = std::tuple{
        json::required("view", &TargetFields::view),
        json::left_out("workspaceId", &TargetFields::workspace_id),
    };
};
// What the page shows after the user has clicked the notification.
struct NotificationTarget : TargetFields {
    static NotificationTarget from_json(const json::Value& value) {
        NotificationTarget target{json::decode<TargetFields>(value, json::Repeated::last_counts)};
        if (target.view == NotificationView::team && !target.workspace_id) {
            throw json::DecodeError("missing field `workspaceId`");
        }
        return target;
    }
};

constexpr auto service = "org.freedesktop.Notifications";

constexpr Event<> activation_event{"notification-activation"};

// A click on a notification that the page has not acknowledged yet.
struct Activation {
    std::string id;
    NotificationTarget target;

    static constexpr std::string_view contract_name = "NotificationActivation";
    static constexpr auto fields = std::tuple{
        json::required("id", &Activation::id),
        json::required("target", &Activation::target),
    };
};

// The state of all notifications. Only for use on the window's thread.
struct State {
    bool watching = false;
    std::map<std::uint32_t, NotificationTarget> shown;  // By the ids that the desktop gives them.
    std::set<std::pair<std::string, std::string>> raised;
    std::optional<Activation> pending;
};
State& state() {
    static State state;
    return state;
}

// ---- The log of notifications

void record(const App& app, const std::string& event) {
    constexpr std::uint64_t most_bytes = 1 << 20;
    const auto line = fmt::format("[notify] {}", event);
    log_line("{}", line);
    try {
        const auto path = app.folders().logs / "notifications.log";
        files::make_folders(app.folders().logs);
        if (const auto info = files::info(path); info && info->size > most_bytes) {
            files::rename(path, app.folders().logs / "notifications.previous.log");
        }
        files::append(path, fmt::format("{} {}\n", times::to_rfc3339(times::local_now()), line));
    } catch (const Failure&) {
        // Ignore the failure: standard error has the line too.
    }
}

void record_later(App& app, std::vector<std::string> events) {
    app.background().start_blocking([&app, events = std::move(events)] {
        for (const auto& event : events) record(app, event);
    });
}

// ---- The desktop's notification service

shell::BusMethod method(const char* name) {
    return {service, "/org/freedesktop/Notifications", service, name};
}

void handle_click(App& app, std::uint32_t notification) {
    const auto clicked = state().shown.find(notification);
    if (clicked == state().shown.end()) return;
    state().pending = {crypto::new_uuid(), clicked->second};
    show_main_window(app);
    app.emit(activation_event);
}

void watch_clicks(App& app) {
    if (std::exchange(state().watching, true)) return;
    shell::watch_session_bus(service, [&app](std::string_view signal, GVariant* values) {
        std::uint32_t notification = 0;
        if (signal == "ActionInvoked" && g_variant_is_of_type(values, G_VARIANT_TYPE("(us)"))) {
            g_variant_get(values, "(u&s)", &notification, nullptr);
            handle_click(app, notification);
        } else if (signal == "NotificationClosed" &&
                   g_variant_is_of_type(values, G_VARIANT_TYPE("(uu)"))) {
            g_variant_get(values, "(uu)", &notification, nullptr);
            state().shown.erase(notification);
        }
    });
}

bool reads_markup(GVariant* capabilities) {
    if (!capabilities || !g_variant_is_of_type(capabilities, G_VARIANT_TYPE("(as)"))) return false;
    g_autofree const char** names = nullptr;
    g_variant_get(capabilities, "(^a&s)", &names);
    return g_strv_contains(names, "body-markup");
}

std::string without_markup(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        switch (c) {
            case '&':
                escaped += "&amp;";
                break;
            case '<':
                escaped += "&lt;";
                break;
            case '>':
                escaped += "&gt;";
                break;
            default:
                escaped += c;
        }
    }
    return escaped;
}

using Done = std::function<void(bool shown)>;

// Shows a notification that leads to the target when it is clicked. Call it on the window's thread.
void show(App& app, std::string title, std::string body, NotificationTarget target, Done done) {
    watch_clicks(app);
    const auto send = [=](GVariant* capabilities) {
        const auto text = reads_markup(capabilities) ? without_markup(body) : body;
        // Some desktops run this action when the user clicks anywhere on the notification. Others
        // show a button with this text.
        const char* actions[] = {"default", "打开", nullptr};
        const auto picture = shell::desktop_entry::picture_path(deployment::identifier);
        GVariantDict hints;
        g_variant_dict_init(&hints, nullptr);
        // Desktops look up the program's name and icon in this desktop entry.
        g_variant_dict_insert(&hints, "desktop-entry", "s", deployment::identifier);
        auto* arguments =
            g_variant_new("(susss^as@a{sv}i)", deployment::product_name, 0, picture.c_str(),
                          title.c_str(), text.c_str(), actions, g_variant_dict_end(&hints), -1);
        shell::call_session_bus(method("Notify"), arguments, [=](GVariant* reply) {
            if (reply && g_variant_is_of_type(reply, G_VARIANT_TYPE("(u)"))) {
                std::uint32_t notification = 0;
                g_variant_get(reply, "(u)", &notification);
                state().shown.insert_or_assign(notification, target);
            }
            done(reply);
        });
    };
    shell::call_session_bus(method("GetCapabilities"), g_variant_new("()"), send);
}

// Runs `start` on the window's thread with a callback. Waits until the callback is called, and
// returns the value that it gets.
bool wait_for(App& app, std::function<void(Done)> start) {
    const auto outcome = std::make_shared<std::promise<bool>>();
    app.shell().post([=] { start([=](bool value) { outcome->set_value(value); }); });
    return outcome->get_future().get();
}

bool can_notify(App& app) {
    return wait_for(app, [](Done done) { shell::find_session_service(service, std::move(done)); });
}

// ---- Commands

std::string authorization(App& app) {
    return can_notify(app) ? "authorized" : "unknown";
}

void notify_system(App& app, const std::string& title, const std::string& body,
                   const NotificationTarget& target) {
    const bool shown =
        wait_for(app, [&](Done done) { show(app, title, body, target, std::move(done)); });
    if (!shown) throw Failure("系统通知不可用");
}

bool open_settings() {
    const process::Command settings[] = {
        {"gnome-control-center", {"notifications"}},
        {"systemsettings", {"kcm_notifications"}},
        {"xfce4-notifyd-config"},
    };
    for (const auto& command : settings) {
        if (!process::find_program(command.program)) continue;
        process::start_detached(command);
        return true;
    }
    return false;
}

NotificationView view_after(std::string_view kind) {
    if (kind == "phone_connected" || kind == "phone_turn" || kind == "codex_restarted") {
        return NotificationView::zelvo;
    }
    return kind == "announcement" ? NotificationView::announcement : NotificationView::overview;
}

bool user_looks(App& app) {
    const auto* main = app.shell().window("main");
    return main && main->visible() && main->focused();
}

}  // namespace

void on_start(App& app) {
    shell::find_session_service(service, [&app](bool found) {
        std::vector events = {fmt::format("初始化: bundle={}, authorization={}",
                                          deployment::identifier,
                                          found ? "Authorized" : "Unknown")};
        if (!found) events.push_back("未检测到系统通知服务");
        record_later(app, std::move(events));
    });
}

void notify_local(App& app, const NotifyInput& input) {
    if (input.kind != "announcement" && user_looks(app)) return;
    if (input.dedupe_key && !state().raised.emplace(input.kind, *input.dedupe_key).second) return;

    show(app, input.title, input.body, {{view_after(input.kind)}}, [&app](bool shown) {
        if (!shown) record_later(app, {"系统通知不可用"});
    });
}

void add_commands(Commands& commands) {
    commands.in_background("notification_authorization", authorization);
    commands.in_background("open_notification_settings", open_settings);
    commands.in_background("notify_system", notify_system, "title", "body", "target");
    commands.on_window_thread("notify_local", notify_local, "input");
    commands.on_window_thread("pending_notification_activation", [] { return state().pending; });
    commands.on_window_thread(
        "acknowledge_notification_activation",
        [](const std::string& id) {
            if (state().pending && state().pending->id == id) state().pending.reset();
        },
        "id");
    commands.event(activation_event);
}

}  // namespace desktop_lib::commands::local_notify
