#pragma once

#include "commands/relays/services/store.h"
#include "net/task.h"

namespace desktop_lib::commands::provider_oauth {

// The address and the key at which the service can be used. One that uses an account is reached
// through this program.
Task<custom_relay::CustomRelayService> resolve_service(App& app, std::string owner,
                                                       custom_relay::CustomRelayService service);

}  // namespace desktop_lib::commands::provider_oauth
