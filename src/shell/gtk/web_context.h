#pragma once

#include <webkit2/webkit2.h>

#include "shell/gobject.h"
#include "shell/shell.h"

namespace korvel::shell {

// The address of the program's own pages. The windows show no other pages and take calls from no
// others.
inline constexpr auto own_origin = "app://localhost/";
inline constexpr auto own_pages_pattern = "app://localhost/*";

enum class Automation { off, on };

// Creates the context that all windows share: it serves the embedded page, and tells WebKit where
// to store the page's data. With automation, WebKitWebDriver may control the view that
// `driven_view` returns.
Reference<WebKitWebContext> make_web_context(const Application& application, Automation automation,
                                             std::function<WebKitWebView*()> driven_view);

// Blocks plain HTTP to this machine unless the Content-Security-Policy allows it. Where the policy
// allows "ws://127.0.0.1:*", WebKit would let HTTP through too.
void refuse_local_http(WebKitUserContentManager* page, const Application& application);

}  // namespace korvel::shell
