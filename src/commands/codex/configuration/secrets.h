#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

// Finds secrets in Codex's files and masks them.
namespace desktop_lib::commands::codex {

// Returns whether everything under this key is a secret.
bool is_sensitive_key(std::string_view key);
// Returns whether a text under this name may be a secret. The name can be a key, an option of a
// command or a parameter in an address.
bool may_name_secret(std::string_view name);
// Returns whether the table under this key contains settings of other programs, such as "env".
// Their names don't tell what is a secret, so only values that `is_harmless` accepts are shown.
bool is_for_other_programs(std::string_view key);
bool is_harmless(std::string_view text);

// Returns the beginning and end of a long secret, and "••••" for a short one.
std::string mask_secret(std::string_view secret);

// Masks everything under sensitive keys.
void sanitize_json_value(json::Value& value);

// Masks the value in `key = value`, also in a comment, if the key is sensitive. The rest of the
// line counts as the value.
std::string sanitize_assignment_line(std::string_view line);

// Masks a value as it is written after the "=": a word or a text in quotes, perhaps with a comment
// after it. Hides arrays, tables, empty values and values of several lines completely.
std::string mask_written_value(std::string_view value);

// Replaces secrets inside of a longer text: passwords and tokens in addresses, arguments of
// commands such as "--api-key=…", "--api-key …" or "Authorization: …", and words that look random.
// The rest of the text stays readable.
std::string replace_secrets_within(
    std::string_view text, const std::function<std::string(std::string_view secret)>& replace);
std::string mask_secrets_within(std::string_view text);

// Replaces values in a text that may be neither valid TOML nor JSON, such as a comment or a broken
// file. Finds everything that looks like `key = value` or `"key": value`, and replaces the value if
// `is_wanted` returns true. `is_secret` says whether the key or the header of its table has a
// sensitive name. `rest` is the text from the value on.
std::string replace_values(
    std::string_view text,
    const std::function<bool(bool is_secret, std::string_view rest)>& is_wanted,
    const std::function<std::string(std::string_view value)>& replace);

}  // namespace desktop_lib::commands::codex
