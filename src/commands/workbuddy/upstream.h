#pragma once

#include "commands/workbuddy/menu.h"
#include "commands/workbuddy/session.h"
#include "net/http_client.h"

// The model services that answer WorkBuddy's requests.
namespace desktop_lib::commands::workbuddy {

// Returns the model service with this id, including the service's API key. The key for Korvel's own
// service may have to be requested first. Throws a Failure if the user of `session` has signed out
// meanwhile.
Task<Provider> resolve_provider(App& app, Active session, std::string provider_id);

// Returns the address for chat completions at a service with this base address.
std::string upstream_url(const std::string& base_url);

// Returns the address at which Korvel's gateway can be reached. Throws a Failure while no address
// is known.
std::string gateway_origin();

http::Client& upstream_client();

// Returns the response's JSON. If it is too large or invalid, throws a Failure that the user can
// read.
Task<json::Value> limited_json(http::Stream& response);

}  // namespace desktop_lib::commands::workbuddy
