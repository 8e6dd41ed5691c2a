#pragma once

#include "commands/relays/services/store.h"
#include "net/http_client.h"

// What requests to a user's relay service have in common.
namespace desktop_lib::commands::custom_relay {

// "/v1" comes between the two unless the base ends with it.
std::string endpoint_url(std::string_view base, std::string_view path);

// With the service's key. Fails when there is no way to send a request at all.
Task<std::unique_ptr<http::Stream>> send(const CustomRelayService& service, http::Request request,
                                         std::chrono::seconds limit);

// The answer's text; empty when it is longer or breaks off.
Task<std::string> read_text(http::Stream& answer, std::size_t most = 2'000'000);

// For log lines and messages: some services repeat the key in their answers.
std::string without_key(std::string_view text, const CustomRelayService& service);

// The model that Codex is set to. Never fails.
std::string codex_config_model();

}  // namespace desktop_lib::commands::custom_relay
