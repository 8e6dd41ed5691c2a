#pragma once

#include "commands/hub/mcp/relays.h"

// Requests to the vendor's hub, which answers questions about what the user's team knows.
namespace desktop_lib::hub_mcp {

// Whether this is a key of the hub at all.
bool is_hub_key(std::string_view key);

// The address that Codex's configuration names, and with it the tool server's environment. It only
// confirms which hub is meant: requests go nowhere else because of it.
std::string primary_relay();

// For the application, which knows the user's key itself. The tool server finds it in its
// environment.
void use_key(const std::string& key);

// The hub's answer, whatever its status. Fails with a sentence for the user. Blocks.
http::Answer authorized_request(const Request& request);

// Why the hub refused, in its own words; else the given ones.
std::string refusal_of(const http::Answer& answer, std::string_view otherwise);

}  // namespace desktop_lib::hub_mcp
