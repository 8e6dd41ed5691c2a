#pragma once

#include "base/guarded.h"
#include "bridge/commands.h"

// The application's icon in the desktop's panel, and its menu.
namespace desktop_lib::commands::tray {

struct TrayWorkspace {
    std::string id;
    std::string name;
    bool selected = false;

    static constexpr auto fields = std::tuple{
        json::required("id", &TrayWorkspace::id),
        json::required("name", &TrayWorkspace::name),
        json::required("selected", &TrayWorkspace::selected),
    };
};

struct TrayAccount {
    std::string user_label;
    std::optional<std::string> workspace_name;
    std::vector<TrayWorkspace> workspaces;
    std::optional<std::string> plan_label;
    // How much is left of the 5-hour quota and of the weekly quota, in percent.
    std::optional<double> window_5h_percent;
    std::optional<double> window_1w_percent;
    std::optional<std::string> wallet_label;

    static constexpr auto fields = std::tuple{
        json::required("userLabel", &TrayAccount::user_label),
        json::optional("workspaceName", &TrayAccount::workspace_name),
        json::defaulted("workspaces", &TrayAccount::workspaces),
        json::optional("planLabel", &TrayAccount::plan_label),
        json::optional("window5hPercent", &TrayAccount::window_5h_percent),
        json::optional("window1wPercent", &TrayAccount::window_1w_percent),
        json::optional("walletLabel", &TrayAccount::wallet_label),
    };
};

struct TraySnapshot {
    std::optional<std::string> update_version;
    std::optional<TrayAccount> account;  // Empty if no user is signed in.
    bool service_active = false;
};

// What the tray icon and its menu show now. One object for the whole process, callable from any
// thread.
class TrayState {
 public:
    static TrayState& shared();

    TraySnapshot snapshot();
    // Changes the snapshot and returns a copy of it.
    TraySnapshot change(const std::function<void(TraySnapshot&)>& change);

 private:
    Guarded<TraySnapshot> snapshot_;
};

std::vector<shell::MenuItem> build_tray_menu(const TraySnapshot& snapshot);
std::string tray_tooltip(const TraySnapshot& snapshot);

// Call this function and `on_start` on the window's thread.
void handle_tray_menu_event(App& app, const std::string& item);

// Throws a Failure if the tray icon can't be shown, because the user couldn't quit without it.
void on_start(App& app);
void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::tray
