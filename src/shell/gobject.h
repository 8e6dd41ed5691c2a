#pragma once

#include <glib-object.h>

#include <memory>

namespace korvel::shell {

struct GiveBack {
    void operator()(gpointer object) const { g_object_unref(object); }
    void operator()(char* text) const { g_free(text); }
};

// A reference to one of GLib's objects, given back with this.
template <class T>
using Reference = std::unique_ptr<T, GiveBack>;

using GText = std::unique_ptr<char, GiveBack>;

}  // namespace korvel::shell
