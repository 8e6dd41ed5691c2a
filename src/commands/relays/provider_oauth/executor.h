#pragma once

#include "commands/relays/provider_oauth/request.h"
#include "net/http_server.h"

namespace desktop_lib::commands::provider_oauth {

// Has ChatGPT's backend do what the client asks, and answers the client. A Failure comes before
// anything was answered.
Task<void> execute(Manager& manager, OwnedBinding binding, PreparedRequest request,
                   http::Exchange& exchange);

}  // namespace desktop_lib::commands::provider_oauth
