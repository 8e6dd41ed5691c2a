#pragma once

#include "commands/relays/services/store.h"

// What names, keys and addresses of relay services may be, and how they are stored. A refusal is a
// Failure with the sentence for the user.
namespace desktop_lib::commands::custom_relay {

// ---- Names

// Without invisible characters and with single blanks between words, or a refusal.
std::string validate_name(std::string_view name);
// What remains of a foreign name without the characters that are not allowed. May be empty.
std::string sanitize_name_for_import(std::string_view name);

// Whatever the letters' case. Korvel's own name is always taken.
bool name_taken(const std::vector<CustomRelayService>& services, std::string_view name,
                const std::optional<std::string>& except_id = std::nullopt);
void reject_duplicate_name(const std::vector<CustomRelayService>& services, std::string_view name,
                           const std::optional<std::string>& except_id = std::nullopt);
// The name, or the first free one of "name-2" to "name-12"; nothing when all are taken.
std::optional<std::string> dedupe_name_for(const CustomRelayStore& store, const std::string& owner,
                                           const std::string& name);

// Fails when one more service is too many.
void check_room(const CustomRelayAccount& account);

// The route key of a new service, made from its name, different from those of the others.
std::string slug_key_from(std::string_view name, const std::vector<CustomRelayService>& others);

// ---- Keys and addresses

std::string validate_api_key(std::string_view key);
// Without "/" at the end, otherwise as typed.
std::string normalize_base_url(std::string_view address);
// Empty for none.
std::string normalize_website_url(std::string_view address);

}  // namespace desktop_lib::commands::custom_relay
