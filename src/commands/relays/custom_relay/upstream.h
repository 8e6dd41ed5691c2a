#pragma once

#include "commands/relays/custom_relay/store.h"
#include "net/http_client.h"

// What requests to a user's relay service have in common.
namespace desktop_lib::commands::custom_relay {

// "/v1" comes between the two unless the base ends with it.
std::string endpoint_url(std::string_view base, std::string_view path);

// With the service's key. Fails when there is no way to send a request at all.
Task<std::unique_ptr<http::Stream>> send(const CustomRelayService& service, http::Request request,
                                         std::chrono::seconds limit);

// The answer's text; empty when it is longer or breaks off. Some services repeat the key in theirs:
// what comes from here is fit for log lines and messages.
Task<std::string> read_text(http::Stream& answer, const CustomRelayService& service,
                            std::size_t most = 2'000'000);

// The model that Codex is set to. Never fails.
std::string codex_config_model();

}  // namespace desktop_lib::commands::custom_relay
