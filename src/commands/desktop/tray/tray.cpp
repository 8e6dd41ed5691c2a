#include "commands/desktop/tray/tray.h"

#include <cmath>

#include "base/files.h"
#include "base/log.h"
#include "bridge/embedded.h"
#include "commands/codex/configuration/relay_status.h"
#include "commands/proxy/codex_http_proxy/server.h"

namespace desktop_lib::commands::tray {

using shell::MenuItem;

namespace {

constexpr std::string_view workspace_item = "tray_workspace_";

constexpr Event<> service_toggle{"tray-service-toggle"};
constexpr Event<std::string> workspace_selected{"tray-workspace-selected"};

MenuItem text_item(std::string id, std::string label) {
    return {.id = std::move(id), .label = std::move(label), .enabled = false};
}

std::string quota_text(std::string_view name, std::optional<double> percent) {
    return percent ? fmt::format("{} {}%", name, std::lround(*percent)) : fmt::format("{} —", name);
}

MenuItem workspace_menu(const TrayAccount& account) {
    MenuItem menu = {
        .kind = MenuItem::Kind::submenu,
        .id = "tray_switch_workspace",
        .label = account.workspace_name
                     ? fmt::format("{} · {}", account.user_label, *account.workspace_name)
                     : account.user_label,
    };
    for (const auto& workspace : account.workspaces) {
        menu.items.push_back({
            .kind = MenuItem::Kind::check,
            .id = std::string(workspace_item) + workspace.id,
            .label = workspace.name,
            .checked = workspace.selected,
        });
    }
    return menu;
}

std::vector<MenuItem> account_items(const std::optional<TrayAccount>& account) {
    if (!account) return {text_item("tray_account", "未登录")};
    return {
        workspace_menu(*account),
        text_item("tray_plan", account->plan_label.value_or("—")),
        text_item("tray_wallet", account->wallet_label.value_or("—")),
        text_item("tray_plan_quota_5h", quota_text("5 小时额度", account->window_5h_percent)),
        text_item("tray_plan_quota_1w", quota_text("每周额度", account->window_1w_percent)),
    };
}

// Writes the icon to a file, because the desktop's panel only accepts a path.
std::filesystem::path picture_file(App& app, const TraySnapshot& snapshot) {
    const auto name = fmt::format("tray-{}{}.png", snapshot.service_active ? "active" : "inactive",
                                  snapshot.update_version ? "-update" : "");
    const auto picture = embedded_file(name);
    const auto folder = app.folders().cache / "tray";
    const auto path = folder / name;
    if (const auto info = files::info(path); info && info->size == picture.size()) return path;
    try {
        files::make_folders(folder);
        files::write_atomic(path, picture);
    } catch (const Failure& failure) {
        // The disk may be full, for example. The tray also works without an icon.
        log_line("[tray] no picture: {}", failure.message());
    }
    return path;
}

// Shows or updates the tray icon. Call it on the window's thread. Throws a Failure if it can't be
// shown.
void apply_tray_snapshot(App& app, const TraySnapshot& snapshot) {
    app.shell().set_tray({
        .id = "main-tray",
        .icon = picture_file(app, snapshot),
        .tooltip = tray_tooltip(snapshot),
        .menu = build_tray_menu(snapshot),
    });
}

void select_workspace(App& app, const std::string& id) {
    const auto snapshot = TrayState::shared().snapshot();
    if (!snapshot.account) return;
    const auto& workspaces = snapshot.account->workspaces;
    if (std::ranges::find(workspaces, id, &TrayWorkspace::id) == workspaces.end()) return;

    app.emit(workspace_selected, id);
    // The desktop has already ticked the chosen workspace in the menu. Restore the old tick,
    // because the page decides whether to switch to that workspace.
    apply_tray_snapshot(app, snapshot);
}

void quit(App& app) {
    // Ask the user only if Codex depends on Korvel's proxy. Codex may do so even while the proxy
    // isn't running, so also check whether Codex's configuration names the proxy.
    if (!codex_http_proxy::is_running() && !codex::relay_currently_applied()) {
        return app.shell().exit(0);
    }

    static bool asking = false;
    if (std::exchange(asking, true)) return;
    const shell::Question question = {
        .title = "退出 Korvel",
        .text = "高速模式正在运行,退出后当前工具将无法连接,直至应用再次启动。确定退出吗?",
        .buttons = {"退出", "取消"},
    };
    app.shell().ask(question, [&app](std::optional<std::size_t> button) {
        asking = false;
        if (button == 0) app.shell().exit(0);
    });
}

}  // namespace

TrayState& TrayState::shared() {
    static TrayState state;
    return state;
}

TraySnapshot TrayState::snapshot() {
    return snapshot_.copy();
}

TraySnapshot TrayState::change(const std::function<void(TraySnapshot&)>& change) {
    return snapshot_.with([&](TraySnapshot& snapshot) {
        change(snapshot);
        return snapshot;
    });
}

std::vector<MenuItem> build_tray_menu(const TraySnapshot& snapshot) {
    const bool active = snapshot.service_active;
    const MenuItem separator = {.kind = MenuItem::Kind::separator};

    std::vector<MenuItem> menu = {
        {.id = "tray_show", .label = "打开 Korvel"},
        separator,
        text_item("tray_service_status", active ? "服务已开启" : "服务未开启"),
        {.id = "tray_toggle_service", .label = active ? "关闭服务" : "开启服务"},
        separator,
    };
    if (snapshot.update_version) {
        menu.push_back(
            {.id = "tray_update", .label = fmt::format("可更新至 {}", *snapshot.update_version)});
        menu.push_back(separator);
    }
    for (auto& item : account_items(snapshot.account)) menu.push_back(std::move(item));
    menu.push_back(separator);
    menu.push_back({.id = "tray_quit", .label = "退出 Korvel"});
    return menu;
}

std::string tray_tooltip(const TraySnapshot& snapshot) {
    std::string text = snapshot.service_active ? "Korvel · 服务已开启" : "Korvel · 服务未开启";
    if (snapshot.update_version) text += " · 可更新至 " + *snapshot.update_version;
    return text;
}

void handle_tray_menu_event(App& app, const std::string& item) {
    if (item == "tray_show" || item == "tray_update") {
        show_main_window(app);
    } else if (item == "tray_toggle_service") {
        // If Korvel's service is on, this menu item switches it off. The page first asks the user
        // whether to do that, so show the window.
        if (TrayState::shared().snapshot().service_active) show_main_window(app);
        app.emit(service_toggle);
    } else if (item.starts_with(workspace_item)) {
        select_workspace(app, item.substr(workspace_item.size()));
    } else if (item == "tray_quit") {
        quit(app);
    }
}

void on_start(App& app) {
    apply_tray_snapshot(app, TrayState::shared().change([](TraySnapshot& snapshot) {
        snapshot.service_active = codex::relay_currently_applied();
    }));
}

void add_commands(Commands& commands) {
    const auto change = [](App& app, const std::function<void(TraySnapshot&)>& change) {
        const auto snapshot = TrayState::shared().change(change);
        // Write the icon's file here already, so that the window's thread doesn't have to.
        picture_file(app, snapshot);
        app.on_window_thread([&] { apply_tray_snapshot(app, snapshot); });
    };
    commands.in_order(
        "set_tray_account",
        [change](App& app, std::optional<TrayAccount> account) {
            change(app, [&](TraySnapshot& snapshot) { snapshot.account = std::move(account); });
        },
        "account");
    commands.in_order(
        "set_tray_active",
        [change](App& app, bool active) {
            change(app, [&](TraySnapshot& snapshot) { snapshot.service_active = active; });
        },
        "active");
    commands.in_order(
        "set_tray_update",
        [change](App& app, std::optional<std::string> version) {
            change(app,
                   [&](TraySnapshot& snapshot) { snapshot.update_version = std::move(version); });
        },
        "version");
    commands.event(service_toggle);
    commands.event(workspace_selected);
}

}  // namespace desktop_lib::commands::tray
