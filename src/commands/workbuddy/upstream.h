#pragma once

#include "commands/workbuddy/menu.h"
#include "commands/workbuddy/session.h"
#include "net/http_client.h"

// The model services that answer WorkBuddy's requests.
namespace desktop_lib::commands::workbuddy {

// Returns the service with this id, and the key for it. Throws a Failure if that key has to be
// requested from Korvel's gateway, but the user of `session` is no longer signed in.
Task<Provider> resolve_provider(App& app, Active session, std::string provider_id);

// Returns the address for chat completions at a service with this base address.
std::string upstream_url(const std::string& base_url);

// Returns the address of Korvel's gateway. Throws a Failure while there is no route to it.
std::string gateway_origin();

http::Client& upstream_client();

// Returns the response's JSON. If it is too large or invalid, throws a Failure that the user can
// read.
Task<json::Value> limited_json(http::Stream& response);

}  // namespace desktop_lib::commands::workbuddy
