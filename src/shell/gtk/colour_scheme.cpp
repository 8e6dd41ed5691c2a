/*
 * Keeps GTK's preference for dark themes in step with the desktop's colour scheme. The portal's
 * value arrives by two ways, as the reply to a first read and as a signal at each change, and both
 * end in `take`, which stores it in `scheme` and calls `apply`. Until a value arrives, or if the
 * read fails, the brightness of the theme decides.
 */
#include "shell/gtk/colour_scheme.h"

#include <gtk/gtk.h>

#include "shell/dbus.h"

namespace korvel::shell {

namespace {

constexpr auto property = "gtk-application-prefer-dark-theme";
constexpr auto interface = "org.freedesktop.portal.Settings";
constexpr auto group = "org.freedesktop.appearance", key = "color-scheme";

enum class Scheme : std::uint32_t { by_theme, dark, light };  // The desktop's own numbers.
auto scheme = Scheme::by_theme;

bool theme_is_dark() {
    const Reference<GtkStyleContext> style(gtk_style_context_new());
    GdkRGBA colour;
    // The three parts run from 0 to 1, so 1.5 is half of the brightest sum: 0.2 + 0.2 + 0.2 = 0.6
    // is dark. If the theme doesn't define the colour, `colour` stays unset and isn't read.
    return gtk_style_context_lookup_color(style.get(), "theme_bg_color", &colour) &&
           colour.red + colour.green + colour.blue < 1.5;
}

void apply() {
    auto* settings = gtk_settings_get_default();
    if (scheme != Scheme::by_theme) {
        return g_object_set(settings, property, scheme == Scheme::dark, nullptr);
    }
    // Reset before looking at the theme. A `true` left from an earlier call could select the
    // theme's dark variant, which would then be measured as dark again.
    gtk_settings_reset_property(settings, property);
    // WebKit takes a GTK theme for dark only if the theme's name says so, or if this property is
    // set. So set the property for every dark theme.
    if (theme_is_dark()) g_object_set(settings, property, true, nullptr);
}

void take(GVariant* value) {
    // Older desktops wrap the value in a second variant.
    if (g_variant_is_of_type(value, G_VARIANT_TYPE_VARIANT)) {
        // The call repeats until the value is unwrapped, so a number inside two variants passes
        // here twice.
        g_autoptr(GVariant) inner = g_variant_get_variant(value);
        return take(inner);
    }
    if (!g_variant_is_of_type(value, G_VARIANT_TYPE_UINT32)) return;

    scheme = Scheme(g_variant_get_uint32(value));
    apply();
}

}  // namespace

void follow_colour_scheme() {
    apply();
    g_signal_connect(gtk_settings_get_default(), "notify::gtk-theme-name", G_CALLBACK(apply),
                     nullptr);
    watch_session_bus(interface, [](std::string_view signal, GVariant* values) {
        if (signal != "SettingChanged" || !g_variant_is_of_type(values, G_VARIANT_TYPE("(ssv)"))) {
            return;
        }
        const char *changed_group, *changed_key;
        g_autoptr(GVariant) value = nullptr;
        // With `&s` the two strings point into `values` and mustn't be freed, while `value` is a
        // new reference that `g_autoptr` releases.
        g_variant_get(values, "(&s&sv)", &changed_group, &changed_key, &value);
        if (std::string_view(changed_group) == group && std::string_view(changed_key) == key) {
            take(value);
        }
    });
    const BusMethod read = {"org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                            interface, "Read"};
    call_session_bus(read, g_variant_new("(ss)", group, key), [](GVariant* reply) {
        if (!reply) return;
        g_autoptr(GVariant) value = g_variant_get_child_value(reply, 0);
        take(value);
    });
}

}  // namespace korvel::shell
