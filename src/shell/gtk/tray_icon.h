#pragma once

#include <libayatana-appindicator/app-indicator.h>

#include "shell/gobject.h"
#include "shell/shell.h"

namespace korvel::shell {

// An icon with a menu in the desktop's tray. On a desktop without a tray, it isn't visible.
class TrayIcon {
 public:
    TrayIcon(const std::string& id, std::function<void(std::string item)> on_chosen);

    void update(const Tray& tray);

 private:
    GtkWidget* make_menu(const std::vector<MenuItem>& items);
    GtkWidget* make_item(const MenuItem& item);

    const std::function<void(std::string item)> on_chosen_;
    Reference<AppIndicator> indicator_;
};

}  // namespace korvel::shell
