#pragma once

#include "base/url.h"
#include "commands/relays/provider_oauth/accounts.h"
#include "net/http_client.h"

// Requests to OpenAI's account service and to ChatGPT's backend. Every Failure has a message for
// the user. The log contains only status codes, never the content of requests and responses.
namespace desktop_lib::commands::provider_oauth::auth {

// Throws Unreachable if the server couldn't be reached, and another Failure otherwise.
[[noreturn]] void fail(const http::RequestError& error);

struct Reply {
    int status = 0;
    json::Value value;
};

Task<std::unique_ptr<http::Stream>> send(http::Request request);
// Reads the response's body as JSON. Throws a Failure if the body is larger than 2,000,000 bytes,
// or if a successful response isn't JSON. If an error response isn't JSON, its value is null.
Task<Reply> read_json(http::Stream& response);
Task<Reply> request_json(http::Request request);

http::Request post_json(std::string url, const json::Value& body);
http::Request post_form(std::string url, const FormFields& fields);

bool is_success(const Reply& reply);
void ensure_success(const Reply& reply);

// ---- Reading responses

// Returns the text with this key. Throws a Failure if it is missing, empty or has control
// characters.
std::string text_field(const json::Value& value, std::string_view key);
// Returns the number with this key, which may be written as text. Returns `otherwise` if there is
// none.
std::int64_t number(const json::Value& value, std::string_view key, std::int64_t otherwise);

// Gives the account the tokens from the account service's response, and the user's data that they
// contain. If the account already has an identity, tokens of another user or workspace are refused.
// If this throws a Failure, the account is unchanged.
void apply_tokens(Account& account, const json::Value& response);

// The next two functions return the address that issues tokens, and the address at which ChatGPT
// serves Codex.
std::string token_address();
std::string codex_backend();
// Replaces the account's tokens with new ones.
Task<void> refresh(Account& account);

}  // namespace desktop_lib::commands::provider_oauth::auth
