#pragma once

#include "base/url.h"
#include "commands/relays/provider_oauth/accounts.h"
#include "net/http_client.h"

// Requests to OpenAI's account service and to ChatGPT's backend. Every Failure has a text for the
// user; the log gets statuses only, never what was sent or answered.
namespace desktop_lib::commands::provider_oauth::auth {

// Tells why a request got no answer.
[[noreturn]] void fail(const http::RequestError& error);

struct Reply {
    int status = 0;
    json::Value value;
};

Task<std::unique_ptr<http::Stream>> send(http::Request request);
// Refuses answers of more than 2,000,000 bytes. The body of an error may be anything.
Task<Reply> read_json(http::Stream& answer);
Task<Reply> request_json(http::Request request);

http::Request post_json(std::string url, const json::Value& body);
http::Request post_form(std::string url, const FormFields& fields);

bool is_success(const Reply& reply);
void ensure_success(const Reply& reply);

// ---- Reading answers

// Fails when there is no such text, or one with control characters.
std::string text_field(const json::Value& value, std::string_view key);
// Also takes a number that is written as text.
std::int64_t number(const json::Value& value, std::string_view key, std::int64_t otherwise);

// Gives the account new tokens with all that they say about it. An account that has an identity
// keeps it: tokens of another user or workspace are refused. Changes nothing when it fails.
void apply_tokens(Account& account, const json::Value& answer);

// Where tokens come from, and where ChatGPT answers Codex.
std::string token_address();
std::string codex_backend();
// New tokens for old ones.
Task<void> refresh(Account& account);

}  // namespace desktop_lib::commands::provider_oauth::auth
