#pragma once

#include <gdk/gdk.h>

#include "shell/shell.h"

// GTK counts in logical pixels, the application in physical ones.
namespace korvel::shell {

Monitor describe(GdkMonitor* monitor);
// The primary one comes first.
std::vector<Monitor> all_monitors();

// Calls it each time that monitors, the room that panels leave there, or the size of text have
// changed.
void watch_arrangement(std::function<void()> changed);

struct Pointer {
    Position position;
    bool pressed;  // The left button.
};
Pointer pointer();

}  // namespace korvel::shell
