#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

// Which texts in Codex's files are secrets, and what people see of them.
namespace desktop_lib::commands::codex {

// Whether everything that stands under this key is a secret.
bool is_sensitive_key(std::string_view key);
// Whether a text that stands under this name, also in a command or an address, may be one.
bool may_name_secret(std::string_view name);
// Tables in which other programs' settings stand under any name: only what `is_harmless` is shown.
bool holds_any_names(std::string_view key);
bool is_harmless(std::string_view text);

// Of a long secret its beginning and end, of a short one nothing.
std::string mask_secret(std::string_view secret);

// Masks everything under sensitive keys.
void sanitize_json_value(json::Value& value);

// Masks the value in `key = value`, also in a comment, when the key is sensitive. The rest of the
// line counts as the value.
std::string sanitize_assignment_line(std::string_view line);

// The same for what stands behind the "=": a word or a text in quotes, perhaps with a comment. What
// takes several lines or has parts is not shown at all; nor is an empty text.
std::string mask_written_value(std::string_view value);

// Texts that are no secrets as a whole may hold some: a password or a token in an address, what a
// command gets as "--api-key=…", as "Authorization: …" or right behind "--api-key", and any word
// that looks random. Everything else stays readable.
std::string replace_secrets_within(
    std::string_view text, const std::function<std::string(std::string_view secret)>& replace);
std::string mask_secrets_within(std::string_view text);

// For text that may be neither TOML nor JSON, such as comments and broken files: finds whatever
// looks like `key = value` or `"key": value`. `is_wanted` learns whether a name in the key, or in
// the header of its table, is sensitive, and the text from the value on. The values that it wants
// are replaced.
std::string replace_values(
    std::string_view text,
    const std::function<bool(bool is_secret, std::string_view rest)>& is_wanted,
    const std::function<std::string(std::string_view value)>& replace);

}  // namespace desktop_lib::commands::codex
