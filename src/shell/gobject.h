#pragma once

#include <glib-object.h>

#include <memory>

namespace korvel::shell {

template <auto function>
struct Release {
    void operator()(auto* owned) const { function(owned); }
};

// An object of GLib, GTK or WebKit that we own. The destructor releases it: with g_object_unref, or
// with the given function if it isn't a GObject.
template <class T, auto release = g_object_unref>
using Reference = std::unique_ptr<T, Release<release>>;

using GText = Reference<char, g_free>;
using GTexts = Reference<char*, g_strfreev>;
using GValues = Reference<GVariant, g_variant_unref>;
using GErrorOwner = Reference<GError, g_error_free>;

}  // namespace korvel::shell
