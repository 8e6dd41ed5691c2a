#pragma once

#include <array>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

// Codex's "auth.json", which holds an API key or the user's sign-in to ChatGPT. While the service
// is on, it also contains Korvel's key. The sign-in stays beside it.
namespace desktop_lib::commands::codex {

// The beginning of all keys for the proxy. No other service accepts such a key.
inline constexpr std::string_view local_token_start = "qozlocal-";
bool is_local_token(std::string_view key);

void write_auth_json(const std::string& api_key);
void clear_auth_fields();

// The members of "auth.json" that Korvel replaces.
inline constexpr std::array<std::string_view, 2> replaced_auth_fields = {"OPENAI_API_KEY",
                                                                         "auth_mode"};
using AuthFields = std::map<std::string, json::Value>;
// Returns the present values of these members, or nothing if the file can't be read.
std::optional<AuthFields> present_auth_fields();
// Writes these values into "auth.json", unless it has an API key or `auth_mode` again.
void restore_auth_fields(const AuthFields& fields);

// Deletes "auth.json" if it is empty. A power cut during clear_auth_fields can leave it so.
void remove_empty_auth();

// Returns the members of "auth.json", or nothing if it is missing, can't be read or isn't a JSON
// object. Never throws.
std::optional<json::Object> read_auth();
// Returns the text under a key of "auth.json", if there is one. Never throws.
std::optional<std::string> auth_field(std::string_view key);

}  // namespace desktop_lib::commands::codex
