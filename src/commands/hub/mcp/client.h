#pragma once

#include "commands/hub/mcp/relays.h"

// Requests to the vendor's hub, which answers questions about what the user's team knows.
namespace desktop_lib::hub_mcp {

// Returns whether the text looks like a key of the hub.
bool is_hub_key(std::string_view key);

// Returns the hub's usual address. Codex's configuration contains it and passes it to the tool
// server. If the tool server gets another address there, it refuses to work.
std::string primary_relay();

// Sets the user's key. Only the application calls this; the tool server gets the key from its
// environment.
void use_key(const std::string& key);

// Sends the request and returns the hub's response, whatever its status. Throws a Failure that the
// user can read. Blocks.
http::Response authorized_request(const Request& request);

// Returns the hub's own error message, or `otherwise` if the response contains none.
std::string refusal_of(const http::Response& response, std::string_view otherwise);

}  // namespace desktop_lib::hub_mcp
