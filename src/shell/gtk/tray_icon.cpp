/*
 * Turns a Tray into an indicator with a GTK menu and reports the id of a chosen item through
 * on_chosen_. Each update builds a whole new menu. make_menu and make_item call each other, so
 * submenus can nest as deeply as the data does.
 */
#include "shell/gtk/tray_icon.h"

namespace korvel::shell {

TrayIcon::TrayIcon(const std::string& id, std::function<void(std::string item)> on_chosen)
    : on_chosen_(std::move(on_chosen)),
      // Avoid app_indicator_new: Debian 13 calls it deprecated and recommends a library that Debian
      // 12 doesn't have.
      indicator_(APP_INDICATOR(g_object_new(APP_INDICATOR_TYPE, "id", id.c_str(), "category",
                                            "ApplicationStatus", "icon-name", "", nullptr))) {}

void TrayIcon::update(const Tray& tray) {
    app_indicator_set_icon_full(indicator_.get(), tray.icon.c_str(), tray.tooltip.c_str());
    app_indicator_set_title(indicator_.get(), tray.tooltip.c_str());
    // Forget the item for the middle click, because it is deleted with the old menu.
    app_indicator_set_secondary_activate_target(indicator_.get(), nullptr);
    auto* menu = make_menu(tray.menu);
    app_indicator_set_menu(indicator_.get(), GTK_MENU(menu));
    // Let a middle click activate the first item.
    const Reference<GList, g_list_free> items(gtk_container_get_children(GTK_CONTAINER(menu)));
    app_indicator_set_secondary_activate_target(indicator_.get(), GTK_WIDGET(items->data));
    // An indicator starts out passive, so the icon stays out of sight until the first update gets
    // here.
    app_indicator_set_status(indicator_.get(), APP_INDICATOR_STATUS_ACTIVE);
}

GtkWidget* TrayIcon::make_menu(const std::vector<MenuItem>& items) {
    auto* menu = gtk_menu_new();
    for (const auto& item : items) gtk_menu_shell_append(GTK_MENU_SHELL(menu), make_item(item));
    gtk_widget_show_all(menu);
    return menu;
}

GtkWidget* TrayIcon::make_item(const MenuItem& item) {
    if (item.kind == MenuItem::Kind::separator) return gtk_separator_menu_item_new();

    auto* widget = item.kind == MenuItem::Kind::check
                       ? gtk_check_menu_item_new_with_label(item.label.c_str())
                       : gtk_menu_item_new_with_label(item.label.c_str());
    gtk_widget_set_sensitive(widget, item.enabled);
    // Opening a submenu isn't a choice, so it returns before a handler is connected.
    if (item.kind == MenuItem::Kind::submenu) {
        gtk_menu_item_set_submenu(GTK_MENU_ITEM(widget), make_menu(item.items));
        return widget;
    }
    if (item.kind == MenuItem::Kind::check) {
        // Must come before the handler is connected: changing the mark emits "activate", which
        // would report a choice that the user never made.
        gtk_check_menu_item_set_active(GTK_CHECK_MENU_ITEM(widget), item.checked);
    }

    // Copies the id, because the menu outlives the call that built it. The TrayIcon is only
    // referred to, so it must stay at its address while its menu is in use.
    struct Choice {
        const TrayIcon& tray;
        std::string item;
    };
    const auto on_activate = +[](GtkMenuItem*, gpointer data) {
        const auto& choice = *static_cast<Choice*>(data);
        choice.tray.on_chosen_(choice.item);
    };
    // GLib deletes the Choice with the handler, at the latest when the widget is destroyed.
    g_signal_connect_data(
        widget, "activate", G_CALLBACK(on_activate), new Choice{*this, item.id},
        [](gpointer data, GClosure*) { delete static_cast<Choice*>(data); }, GConnectFlags(0));
    return widget;
}

}  // namespace korvel::shell
