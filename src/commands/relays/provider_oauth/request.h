#pragma once

#include "commands/relays/provider_oauth/accounts.h"
#include "net/http.h"

// Turns requests of the form that model services take into those that ChatGPT's backend takes from
// Codex.
namespace desktop_lib::commands::provider_oauth {

enum class Endpoint { models, responses, compact, image_generations, image_edits, search };

// By the path below "/v1"; nothing for what an account can't do.
std::optional<Endpoint> endpoint_of(std::string_view method, std::string_view path);
std::string_view path_of(Endpoint endpoint);
bool makes_images(Endpoint endpoint);

struct PreparedRequest {
    Endpoint endpoint;
    http::Headers headers;  // Those that tell the conversation.
    std::string announced_version;
    json::Value body;
    bool stream_requested = false;  // By the client; the backend is always asked for a stream.
    bool can_wait = false;          // Until the backend can be reached.
};

// Fails with a sentence for the user. Blocks.
PreparedRequest prepare_request(Endpoint endpoint, std::string_view query,
                                const http::Headers& headers, http::Body body);

// The headers of a request to ChatGPT's backend: those given, and the account's. Fails when the
// account can't be used.
http::Headers upstream_headers(const Account& account, http::Headers headers, bool streaming);

}  // namespace desktop_lib::commands::provider_oauth
