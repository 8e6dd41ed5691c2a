#pragma once

#include <gdk/gdk.h>

#include "shell/shell.h"

// Monitors and the mouse pointer. GTK counts in logical pixels; these functions return the physical
// pixels that the application uses.
namespace korvel::shell {

Monitor describe(GdkMonitor* monitor);
// Returns all monitors. The primary monitor comes first.
std::vector<Monitor> all_monitors();

// Calls `changed` each time that monitors, the space that panels leave there, or the size of text
// have changed.
void watch_screen(std::function<void()> changed);

struct Pointer {
    Position position;
    bool pressed;  // Whether the left button is pressed.
};
Pointer pointer();

}  // namespace korvel::shell
