#pragma once

#include "commands/relays/services/store.h"
#include "net/task.h"

namespace desktop_lib::commands::provider_oauth {

// Returns the relay service with the address and the API key for requests to it. If the service
// uses a ChatGPT account, these are the address and a key of a server in this program, which
// forwards the requests to ChatGPT.
Task<custom_relay::CustomRelayService> resolve_service(App& app, std::string owner,
                                                       custom_relay::CustomRelayService service);

}  // namespace desktop_lib::commands::provider_oauth
