#pragma once

#include <webkit2/webkit2.h>

#include "shell/gobject.h"
#include "shell/shell.h"

namespace korvel::shell {

// Where the program's own pages live. Nothing else is ever shown or heard.
inline constexpr auto own_origin = "app://localhost/";
inline constexpr auto own_pages_pattern = "app://localhost/*";

enum class Automation { off, on };

// What all windows share: the embedded page's files, and the folders where WebKit keeps the page's
// storage. With automation, WebKitWebDriver may drive the view that `driven_view` gives.
Reference<WebKitWebContext> make_web_context(const Application& application, Automation automation,
                                             std::function<WebKitWebView*()> driven_view);

// Refuses plain HTTP to this machine unless the policy names it. The policy's "ws://127.0.0.1:*"
// alone would let it through.
void refuse_local_http(WebKitUserContentManager* page, const Application& application);

}  // namespace korvel::shell
