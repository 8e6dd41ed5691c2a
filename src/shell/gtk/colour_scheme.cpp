#include "shell/gtk/colour_scheme.h"

#include <gtk/gtk.h>

#include "shell/dbus.h"

namespace korvel::shell {

namespace {

constexpr auto property = "gtk-application-prefer-dark-theme";
constexpr auto interface = "org.freedesktop.portal.Settings";
constexpr auto group = "org.freedesktop.appearance", key = "color-scheme";

void take(GVariant* value) {
    // Older desktops pack it twice.
    if (g_variant_is_of_type(value, G_VARIANT_TYPE_VARIANT)) {
        g_autoptr(GVariant) inner = g_variant_get_variant(value);
        return take(inner);
    }
    if (!g_variant_is_of_type(value, G_VARIANT_TYPE_UINT32)) return;

    enum { no_preference, dark, light };
    auto* settings = gtk_settings_get_default();
    if (const auto wanted = g_variant_get_uint32(value); wanted == no_preference) {
        gtk_settings_reset_property(settings, property);
    } else {
        g_object_set(settings, property, wanted == dark, nullptr);
    }
}

}  // namespace

void follow_colour_scheme() {
    watch_session_bus(interface, [](std::string_view signal, GVariant* values) {
        if (signal != "SettingChanged" || !g_variant_is_of_type(values, G_VARIANT_TYPE("(ssv)"))) {
            return;
        }
        const char *changed_group, *changed_key;
        g_autoptr(GVariant) value = nullptr;
        g_variant_get(values, "(&s&sv)", &changed_group, &changed_key, &value);
        if (std::string_view(changed_group) == group && std::string_view(changed_key) == key) {
            take(value);
        }
    });
    const BusMethod read = {"org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                            interface, "Read"};
    call_session_bus(read, g_variant_new("(ss)", group, key), [](GVariant* answer) {
        if (!answer) return;  // This desktop's theme says it all.
        g_autoptr(GVariant) value = g_variant_get_child_value(answer, 0);
        take(value);
    });
}

}  // namespace korvel::shell
