#pragma once

#include <array>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

// Codex's "auth.json", which holds an API key or the user's sign-in to ChatGPT. While Codex works
// through Korvel, the API key in this file is the one for Korvel's proxy. The user's sign-in stays
// in the file.
namespace desktop_lib::commands::codex {

// Every API key for Korvel's proxy begins with this text. No other service accepts such a key.
inline constexpr std::string_view local_token_start = "qozlocal-";
bool is_local_token(std::string_view key);

// Returns whether "auth.json" may contain an API key. If Codex's setting "forced_login_method"
// allows only ChatGPT accounts, Codex deletes a file with an API key, and the user's sign-in with
// it. Never throws.
bool allows_api_key();

// The members of "auth.json" that Korvel replaces.
inline constexpr std::array<std::string_view, 2> replaced_auth_fields = {"OPENAI_API_KEY",
                                                                         "auth_mode"};
using AuthFields = std::map<std::string, json::Value>;

void write_auth_json(const std::string& api_key);
// Removes the `replaced_auth_fields` from "auth.json", and writes `replacement` in their place.
void clear_auth_fields(const AuthFields& replacement);
// Returns the present values of the `replaced_auth_fields`, or nothing if the file can't be read.
std::optional<AuthFields> present_auth_fields();
// Writes `fields` back into "auth.json". Does nothing if the file has an API key or `auth_mode` by
// now.
void restore_auth_fields(const AuthFields& fields);

// Deletes "auth.json" if it is empty. It can be empty if a power cut has interrupted
// clear_auth_fields.
void remove_empty_auth();

// Returns the members of "auth.json", or nothing if it is missing, can't be read or isn't a JSON
// object. Never throws.
std::optional<json::Object> read_auth();
// Returns the text under a key of "auth.json", if there is one. Never throws.
std::optional<std::string> auth_field(std::string_view key);

}  // namespace desktop_lib::commands::codex
