#pragma once

#include "commands/relays/provider_oauth/accounts.h"
#include "net/http.h"

// Converts requests as Codex sends them to model services into those that ChatGPT's backend
// accepts.
namespace desktop_lib::commands::provider_oauth {

enum class Endpoint { models, responses, compact, image_generations, image_edits, search };

// Returns the endpoint for a path such as "/v1/responses", or nothing if it can't be used with a
// ChatGPT account.
std::optional<Endpoint> endpoint_of(std::string_view method, std::string_view path);
std::string_view path_of(Endpoint endpoint);
bool makes_images(Endpoint endpoint);

struct PreparedRequest {
    Endpoint endpoint;
    http::Headers headers;  // The ids of the session and the request.
    std::string announced_version;
    json::Value body;
    bool stream_requested = false;  // The client wants a stream.
    bool can_wait = false;          // Keep trying until the backend can be reached.
};

// Converts a client's request. Throws a Failure with a message for the user. Blocks.
PreparedRequest prepare_request(Endpoint endpoint, std::string_view query,
                                const http::Headers& headers, http::Body body);

// Returns `headers` together with those that ChatGPT's backend expects, such as the account's
// token. Throws a Failure if the account can't be used.
http::Headers upstream_headers(const Account& account, http::Headers headers, bool streaming);

}  // namespace desktop_lib::commands::provider_oauth
