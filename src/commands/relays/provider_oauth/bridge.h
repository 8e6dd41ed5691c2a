#pragma once

#include "commands/relays/services/store.h"
#include "net/task.h"

namespace desktop_lib::commands::provider_oauth {

// Returns the service with the address and key to use. If it uses an account, these lead to a
// server in this program, which forwards requests to ChatGPT.
Task<custom_relay::CustomRelayService> resolve_service(App& app, std::string owner,
                                                       custom_relay::CustomRelayService service);

}  // namespace desktop_lib::commands::provider_oauth
