#pragma once

#include "commands/hub/mcp/relays.h"

// Requests to the hub, a server on the Internet that answers agents' questions from the documents
// of the user's team.
namespace desktop_lib::hub_mcp {

// Returns whether the text looks like an access key for the hub.
bool is_hub_key(std::string_view key);

// Returns the hub's usual address. Korvel writes this address into Codex's configuration, and Codex
// passes it to Korvel's tool server (server.h). That server refuses to work with any other address.
std::string primary_relay();

// Sets the user's access key for the hub. Only the application calls this. The tool server, which
// Codex starts, gets the key from an environment variable instead.
void use_key(const std::string& key);

// Sends the request and returns the hub's response, whatever its status. Throws a Failure that the
// user can read. Blocks.
http::Response authorized_request(const Request& request);

// Returns the hub's own error message, or `otherwise` if the response contains none.
std::string refusal_of(const http::Response& response, std::string_view otherwise);

}  // namespace desktop_lib::hub_mcp
