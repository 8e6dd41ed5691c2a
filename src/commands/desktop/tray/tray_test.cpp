/*
 * Tests the tray in two steps: first the menu and tooltip built from given snapshots, then the
 * effect of menu events on a headless shell, with the events for the pages collected in a list.
 * The second test changes the TrayState that the whole process shares, so it sets the state before
 * each step that depends on it and clears it at the end.
 */
#include "commands/desktop/tray/tray.h"

#include <doctest/doctest.h>

#include "application/application.h"
#include "base/files.h"
#include "shell/headless/headless_shell.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands::tray;

namespace {

// Writes one line per item and calls itself for submenus with two more spaces of indentation, so
// that a whole menu can be compared as one string.
std::string lines_of(const std::vector<shell::MenuItem>& menu, const std::string& indent = "") {
    std::string text;
    for (const auto& item : menu) {
        const bool separator = item.kind == shell::MenuItem::Kind::separator;
        text += separator ? indent + "--\n"
                          : fmt::format("{}{} {}{}{}\n", indent, item.id, item.label,
                                        item.enabled ? "" : " (off)", item.checked ? " (x)" : "");
        text += lines_of(item.items, indent + "  ");
    }
    return text;
}

// The wallet and the weekly quota are left out, so the menu must show "—" for them. 41.6 must
// appear as 42%, because the menu rounds.
const TrayAccount account = {
    .user_label = "138****0000",
    .workspace_name = "团队",
    .workspaces = {{"w1", "个人", false}, {"w2", "团队", true}},
    .plan_label = "Pro",
    .window_5h_percent = 41.6,
};

}  // namespace

TEST_CASE("the tray's menu shows service, update and account") {
    // An empty snapshot has no update section, and a single line stands in for the account.
    CHECK(lines_of(build_tray_menu({})) ==
          "tray_show 打开 Korvel\n"
          "--\n"
          "tray_service_status 服务未开启 (off)\n"
          "tray_toggle_service 开启服务\n"
          "--\n"
          "tray_account 未登录 (off)\n"
          "--\n"
          "tray_quit 退出 Korvel\n");
    CHECK(lines_of(build_tray_menu({"0.42.0", account, true})) ==
          "tray_show 打开 Korvel\n"
          "--\n"
          "tray_service_status 服务已开启 (off)\n"
          "tray_toggle_service 关闭服务\n"
          "--\n"
          "tray_update 可更新至 0.42.0\n"
          "--\n"
          "tray_switch_workspace 138****0000 · 团队\n"
          "  tray_workspace_w1 个人\n"
          "  tray_workspace_w2 团队 (x)\n"
          "tray_plan Pro (off)\n"
          "tray_wallet — (off)\n"
          "tray_plan_quota_5h 5 小时额度 42% (off)\n"
          "tray_plan_quota_1w 每周额度 — (off)\n"
          "--\n"
          "tray_quit 退出 Korvel\n");
    CHECK(tray_tooltip({}) == "Korvel · 服务未开启");
    CHECK(tray_tooltip({"0.42.0", {}, true}) == "Korvel · 服务已开启 · 可更新至 0.42.0");
}

TEST_CASE("choosing an item of the tray acts on the window and tells the pages") {
    const TestHome home;
    std::vector<std::string> events;
    shell::HeadlessShell shell(
        application_context(application_folders()),
        [&](std::string_view event, const std::string& payload, const auto&) {
            events.push_back(fmt::format("{} {}", event, payload));
        });
    App app(shell, application_folders());
    // The window starts hidden, so visible() later tells whether an event has shown it.
    shell.create_window({.label = "main", .visible = false});
    // Replaces the whole snapshot. This also empties update_version, so the icon's name gets no
    // "-update".
    const auto set = [](std::optional<TrayAccount> account, bool active) {
        TrayState::shared().change([&](TraySnapshot& snapshot) {
            snapshot = {.account = std::move(account), .service_active = active};
        });
    };

    set(account, false);
    // With the service off, the page is told to toggle it, but the window stays hidden.
    handle_tray_menu_event(app, "tray_toggle_service");
    CHECK_FALSE(shell.window("main")->visible());
    set(account, true);
    // With the service on, the page first asks the user, so the window must appear.
    handle_tray_menu_event(app, "tray_toggle_service");
    CHECK(shell.window("main")->visible());

    // Only w1 belongs to the account. The unknown id is dropped without an event, which leaves
    // three events in total.
    handle_tray_menu_event(app, "tray_workspace_w1");
    handle_tray_menu_event(app, "tray_workspace_gone");
    CHECK(events == std::vector<std::string>{"tray-service-toggle null", "tray-service-toggle null",
                                             "tray-workspace-selected \"w1\""});

    // on_start() isn't called here. The tray exists because choosing w1 set it again to restore
    // the old tick.
    REQUIRE(shell.trays().size() == 1);
    const auto& tray = shell.trays()[0];
    CHECK(tray.icon.filename() == "tray-active.png");
    // A failed write of the icon is only logged, so read the file to see that it's really there.
    CHECK(files::read(tray.icon).starts_with("\x89PNG"));
    set({}, false);
}
