#pragma once

#include "commands/relays/provider_oauth/request.h"
#include "net/http_server.h"

namespace desktop_lib::commands::provider_oauth {

// Sends the request to ChatGPT's backend and answers the client with the response. If this throws a
// Failure, nothing has been sent to the client yet.
Task<void> execute(Manager& manager, OwnedBinding binding, PreparedRequest request,
                   http::Exchange& exchange);

}  // namespace desktop_lib::commands::provider_oauth
