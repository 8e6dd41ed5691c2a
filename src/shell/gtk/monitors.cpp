/*
 * Reads monitors and the mouse pointer from GDK in logical pixels and multiplies them by the scale
 * factor on their way out. It also gathers bursts of screen changes into one call: two GTK signals
 * and, on X11, a filter on the root window all lead to `note_change`, which restarts a timer. The
 * callback and the timer's id are shared by the whole program, and GTK must be initialised before
 * these functions are used.
 */
#include "shell/gtk/monitors.h"

#include <X11/Xlib.h>
#include <gdk/gdkx.h>
#include <gtk/gtk.h>

namespace korvel::shell {

namespace {

// At scale 2, an area at (100, 0) of 1280 x 720 becomes (200, 0) and 2560 x 1440. Only the size is
// cast to unsigned: a position may be negative.
Rectangle physical(const GdkRectangle& area, int scale) {
    return {area.x * scale, area.y * scale, static_cast<std::uint32_t>(area.width * scale),
            static_cast<std::uint32_t>(area.height * scale)};
}

}  // namespace

Monitor describe(GdkMonitor* monitor) {
    const auto scale = gdk_monitor_get_scale_factor(monitor);
    GdkRectangle bounds, work_area;
    gdk_monitor_get_geometry(monitor, &bounds);
    gdk_monitor_get_workarea(monitor, &work_area);
    return {.bounds = physical(bounds, scale),
            .work_area = physical(work_area, scale),
            .scale_factor = static_cast<double>(scale)};
}

std::vector<Monitor> all_monitors() {
    auto* display = gdk_display_get_default();
    std::vector<Monitor> monitors;
    for (int i = 0; i < gdk_display_get_n_monitors(display); ++i) {
        auto* monitor = gdk_display_get_monitor(display, i);
        // Look up the place anew in each round, because inserting invalidates the vector's
        // iterators. If GDK names no primary monitor, its own order remains.
        const auto place = gdk_monitor_is_primary(monitor) ? monitors.begin() : monitors.end();
        monitors.insert(place, describe(monitor));
    }
    return monitors;
}

namespace {

std::function<void()> screen_changed;
guint settle_timer = 0;  // The timer that waits until a change is complete.

// Each change starts the wait again: changes at 0, 400 and 900 ms lead to one call, at about 1900
// ms.
void note_change() {
    constexpr guint settling_ms = 1000;
    if (settle_timer) g_source_remove(settle_timer);
    const auto on_settled = [](gpointer) -> gboolean {
        // Forget the id first, because the timer ends with this call. A later `note_change` would
        // otherwise try to remove a source that no longer exists.
        settle_timer = 0;
        screen_changed();
        return G_SOURCE_REMOVE;
    };
    settle_timer = g_timeout_add(settling_ms, on_settled, nullptr);
}

// Notices when panels appear or disappear, because GDK doesn't report that.
GdkFilterReturn look_for_panels(GdkXEvent* event, GdkEvent*, gpointer) {
    const auto& seen = *static_cast<XEvent*>(event);
    if (seen.type == PropertyNotify &&
        seen.xproperty.atom == gdk_x11_get_xatom_by_name("_NET_WORKAREA")) {
        note_change();
    }
    // Let GDK handle the event as well: the filter only looks on.
    return GDK_FILTER_CONTINUE;
}

}  // namespace

void watch_screen(std::function<void()> changed) {
    screen_changed = std::move(changed);
    auto* screen = gdk_screen_get_default();
    g_signal_connect(screen, "monitors-changed", G_CALLBACK(note_change), nullptr);
    g_signal_connect(gtk_settings_get_default(), "notify::gtk-xft-dpi", G_CALLBACK(note_change),
                     nullptr);
    auto* root = gdk_screen_get_root_window(screen);
    // Without X11 there is no such property to watch, so only the two signals above report
    // changes.
    if (!GDK_IS_X11_WINDOW(root)) return;
    // Add to the events already selected instead of replacing them, because GDK needs its own ones
    // on this window too.
    gdk_window_set_events(root,
                          GdkEventMask(gdk_window_get_events(root) | GDK_PROPERTY_CHANGE_MASK));
    gdk_window_add_filter(root, look_for_panels, nullptr);
}

Pointer pointer() {
    auto* screen = gdk_screen_get_default();
    auto* root = gdk_screen_get_root_window(screen);
    auto* device =
        gdk_seat_get_pointer(gdk_display_get_default_seat(gdk_screen_get_display(screen)));
    const auto scale = gdk_window_get_scale_factor(root);

    int x = 0, y = 0;
    GdkModifierType state{};
    gdk_window_get_device_position(root, device, &x, &y, &state);
    return {.position = {x * scale, y * scale}, .pressed = (state & GDK_BUTTON1_MASK) != 0};
}

}  // namespace korvel::shell
