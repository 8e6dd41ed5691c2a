#pragma once

#include <glib-object.h>

#include <memory>

namespace korvel::shell {

template <auto function>
struct GiveBack {
    void operator()(auto* owned) const { function(owned); }
};

// What we own of GLib, GTK and WebKit, given back with this. Whatever is no GObject names the
// function for it.
template <class T, auto give_back = g_object_unref>
using Reference = std::unique_ptr<T, GiveBack<give_back>>;

using GText = Reference<char, g_free>;
using GTexts = Reference<char*, g_strfreev>;
using GValues = Reference<GVariant, g_variant_unref>;
using GReason = Reference<GError, g_error_free>;

}  // namespace korvel::shell
