#include "shell/gtk/monitors.h"

namespace korvel::shell {

namespace {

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
        const auto place = gdk_monitor_is_primary(monitor) ? monitors.begin() : monitors.end();
        monitors.insert(place, describe(monitor));
    }
    return monitors;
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
