#pragma once

#include "bridge/app.h"
#include "net/http_server.h"

namespace desktop_lib::commands::workbuddy {

// Returns the handler for chat requests from WorkBuddy, another AI agent on this computer:
// POST /workbuddy/v1/chat/completions
http::Handler endpoint(App& app);

}  // namespace desktop_lib::commands::workbuddy
