#pragma once

#include <gdk/gdk.h>

#include "shell/shell.h"

// GTK counts in logical pixels, the application in physical ones.
namespace korvel::shell {

Monitor describe(GdkMonitor* monitor);
// The primary one comes first.
std::vector<Monitor> all_monitors();

struct Pointer {
    Position position;
    bool pressed;  // The left button.
};
Pointer pointer();

}  // namespace korvel::shell
