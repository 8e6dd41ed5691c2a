#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

// Codex's own "auth.json". Korvel puts a key there and takes it out again; a sign-in that Codex
// keeps in the same file stays.
namespace desktop_lib::commands::codex {

// With these Codex reaches the local proxy. They are worth nothing to anybody else.
inline constexpr std::string_view local_token_start = "qozlocal-";
bool is_local_token(std::string_view key);

void write_auth_json(const std::string& api_key);
void clear_auth_fields();

// The members that these two replace and remove, as they are now.
using AuthFields = std::map<std::string, json::Value>;
// Nothing when the file can't be read.
std::optional<AuthFields> own_auth_fields();
// Sets them again, unless somebody has given Codex others since.
void put_back_auth_fields(const AuthFields& fields);

// A power cut can leave an empty file behind when the last member goes.
void remove_empty_auth();

// What the file holds; nothing when it is missing, unreadable or no JSON object. Never fails.
std::optional<json::Object> read_auth();
// The text under a key, if the file has one. Never fails.
std::optional<std::string> auth_field(std::string_view key);

}  // namespace desktop_lib::commands::codex
