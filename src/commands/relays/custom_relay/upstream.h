#pragma once

#include "commands/relays/services/store.h"
#include "net/http_client.h"

// Helpers for requests to the relay services that users have added.
namespace desktop_lib::commands::custom_relay {

// Joins a service's address and a path, with "/v1" in between unless the address ends with it.
std::string endpoint_url(std::string_view base, std::string_view path);

// Sends the request with the service's key. Throws a RequestError if the service doesn't respond,
// and a Failure for the user if the request can't be sent at all.
Task<std::unique_ptr<http::Stream>> send(const CustomRelayService& service, http::Request request,
                                         std::chrono::seconds limit);

// Reads the response's body. Returns an empty text if it is longer than `most` or breaks off.
Task<std::string> read_text(http::Stream& response, std::size_t most = 2'000'000);

// Replaces the service's key with "***". For log lines and messages, because some services repeat
// the key in their responses.
std::string without_key(std::string_view text, const CustomRelayService& service);

// Returns the model that Codex's configuration names, or a default. Never throws.
std::string codex_config_model();

}  // namespace desktop_lib::commands::custom_relay
