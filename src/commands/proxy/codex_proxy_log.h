#pragma once

#include "bridge/app.h"
#include "commands/proxy/proxy_event.h"

// The proxy's request log: one line for each finished request, in one file per day. The last eight
// days are kept.
namespace desktop_lib::commands::codex_proxy_log {

// Starts the log and returns the function that adds a request to it. The lines are written on a
// thread of their own, so a slow or full disk never delays a request. When the last copy of the
// function is destroyed, the remaining lines are written and the thread ends. Returns an empty
// function if the log can't be written.
codex_http_proxy::EventLog start(const Folders& folders);

}  // namespace desktop_lib::commands::codex_proxy_log
