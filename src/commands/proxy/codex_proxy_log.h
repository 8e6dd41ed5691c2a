#pragma once

#include "bridge/app.h"
#include "commands/proxy/proxy_event.h"

// The log of the model API proxy: one line for each finished request, in a file for each day. The
// newest eight days remain.
namespace desktop_lib::commands::codex_proxy_log {

// Begins to write a log of its own thread; a full or slow disk never holds up a request. It ends
// with the last copy of the function, after the lines that still waited. Empty when there can be no
// log.
codex_http_proxy::EventLog start(const Folders& folders);

}  // namespace desktop_lib::commands::codex_proxy_log
