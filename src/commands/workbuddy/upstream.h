#pragma once

#include "commands/workbuddy/menu.h"
#include "commands/workbuddy/session.h"
#include "net/http_client.h"

// The services that answer WorkBuddy's requests.
namespace desktop_lib::commands::workbuddy {

// The service behind a provider's id, with the key for it. `session` is who asks; when somebody
// else has signed in since, a new credential of the gateway is not handed out.
Task<Provider> resolve_provider(App& app, Active session, std::string provider_id);

// Where a service with this base address completes chats.
std::string upstream_url(const std::string& base_url);

// The origin of our own service. Fails while there is no route to it.
std::string gateway_origin();

http::Client& upstream_client();

// The answer's body. Large or broken ones fail with a sentence for the user.
Task<json::Value> limited_json(http::Stream& answer);

}  // namespace desktop_lib::commands::workbuddy
