/*
 * Decides which shell operations a window's page may call and which addresses it may have opened.
 * `may_call` splits an operation into module and command, turns the window's name into a bit and
 * searches one constant table for a row that fits all three. Whatever the table doesn't list is
 * refused, so a new operation stays closed to the pages until a row names it.
 */
#include "shell/grants.h"

namespace korvel::shell {

namespace {

// One bit for each window.
enum Windows : unsigned { main = 1, pet_overlay = 2, pet_task_panel = 4, all = 7 };

// One row allows every command in its list to every window in its bit set. Rows for the same
// module add up: the main window gets the "window" commands of the row for all windows and those
// of its own row.
struct Grant {
    Windows windows;
    std::string_view module;
    std::string_view commands;  // Separated by blanks.
};

constexpr Grant grants[] = {
    {all, "app",
     "bundle_type identifier name register_listener remove_listener shell_version "
     "supports_multiple_windows version"},
    {all, "window",
     "activity_name available_monitors current_monitor cursor_position get_all_windows "
     "inner_position inner_size internal_toggle_maximize is_always_on_top is_closable is_decorated "
     "is_enabled is_focused is_fullscreen is_maximizable is_maximized is_minimizable is_minimized "
     "is_resizable is_visible monitor_from_point outer_position outer_size primary_monitor "
     "scale_factor scene_identifier theme title"},
    {main, "window", "center set_size set_title"},
    {pet_overlay, "window", "start_dragging"},
    {all, "webview", "get_all_webviews internal_toggle_devtools webview_position webview_size"},
    {all, "event", "emit emit_to listen unlisten"},
    {all, "menu",
     "append create_default get insert is_checked is_enabled items new popup prepend remove "
     "remove_at set_accelerator set_as_app_menu set_as_help_menu_for_nsapp set_as_window_menu "
     "set_as_windows_menu_for_nsapp set_checked set_enabled set_icon set_text text"},
    {all, "tray",
     "get_by_id new remove_by_id set_icon set_icon_as_template set_icon_with_as_template set_menu "
     "set_show_menu_on_left_click set_temp_dir_path set_title set_tooltip set_visible"},
    {all, "image", "from_bytes from_path new rgba size"},
    {all, "path", "basename dirname extname is_absolute join normalize resolve resolve_directory"},
    {all, "resources", "close"},
    {main, "dialog", "message open save"},
    {main, "notification",
     "batch cancel check_permissions create_channel delete_channel get_active get_pending "
     "is_permission_granted list_channels notify permission_state register_action_types "
     "register_listener remove_active request_permission show"},
    {main, "opener", "open_url reveal_item_in_dir"},
    {main, "process", "exit restart"},
    {main, "store",
     "clear delete entries get get_store has keys length load reload reset save set values"},
    {main, "updater", "check download download_and_install install"},
    {main, "autostart", "disable enable is_enabled"},
};

// Blanks around both texts make only whole words match, so "size" isn't found in "set_size". A
// word with a blank is refused first, because "center set_size" would otherwise match two
// neighbouring entries as one.
bool has_word(std::string_view words, std::string_view word) {
    if (word.empty() || word.contains(' ')) return false;
    return fmt::format(" {} ", words).contains(fmt::format(" {} ", word));
}

// The result for an unknown window is 0, which shares no bit with any row, so that window may call
// nothing.
unsigned bit_of(std::string_view window) {
    if (window == "main") return main;
    if (window == "pet-overlay") return pet_overlay;
    if (window == "pet-task-panel") return pet_task_panel;
    return 0;
}

}  // namespace

bool may_call(std::string_view window, std::string_view operation) {
    if (!operation.starts_with(operation_start)) return false;
    operation.remove_prefix(operation_start.size());
    const auto bar = operation.find('|');
    if (bar == std::string_view::npos) return false;

    // For "plugin:window|set_size", `bar` is 6 in "window|set_size". The row with `main` lists the
    // command: the main window's bit gives 1 & 1 = 1 and is allowed, the pet overlay's gives 1 & 2
    // = 0 and is refused.
    return std::ranges::any_of(grants, [&](const Grant& grant) {
        return (grant.windows & bit_of(window)) && grant.module == operation.substr(0, bar) &&
               has_word(grant.commands, operation.substr(bar + 1));
    });
}

bool may_open(std::string_view address) {
    constexpr std::string_view allowed[] = {"mailto:", "tel:", "http://", "https://"};
    // Only the beginning is compared, so the rest of the address isn't checked here. A "file:"
    // address matches no entry and is refused.
    return std::ranges::any_of(allowed,
                               [&](std::string_view start) { return address.starts_with(start); });
}

}  // namespace korvel::shell
