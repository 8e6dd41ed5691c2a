#pragma once

#include "commands/relays/services/store.h"

// Checks names, keys and addresses of relay services, and returns them as they are stored. Throws a
// Failure with a message for the user if something isn't allowed.
namespace desktop_lib::commands::custom_relay {

// ---- Names

// Returns the name without invisible characters and with single blanks between words.
std::string validate_name(std::string_view name);
// Removes characters that aren't allowed from a name that comes from another program. May return an
// empty text.
std::string sanitize_name_for_import(std::string_view name);

// Returns whether a service other than `except_id` has this name, regardless of case. Korvel's own
// name is always taken.
bool name_taken(const std::vector<CustomRelayService>& services, std::string_view name,
                const std::optional<std::string>& except_id = std::nullopt);
void reject_duplicate_name(const std::vector<CustomRelayService>& services, std::string_view name,
                           const std::optional<std::string>& except_id = std::nullopt);
// Returns the name, or the first free one of "name-2" to "name-12", or nothing if all are taken.
std::optional<std::string> dedupe_name_for(const CustomRelayStore& store, const std::string& owner,
                                           const std::string& name);

// Throws a Failure if the user already has as many services as are allowed.
void check_service_limit(const CustomRelayAccount& account);

// Returns a key for a new relay service, made from the service's name and different from all other
// keys. Model names contain it, such as "work" in "work--gpt-5".
std::string slug_key_from(std::string_view name, const std::vector<CustomRelayService>& others);

// ---- Keys and addresses

std::string validate_api_key(std::string_view key);
// Returns the address without "/" at its end, otherwise as typed.
std::string normalize_base_url(std::string_view address);
// Checks the address of a service's website, which may be empty.
std::string normalize_website_url(std::string_view address);

}  // namespace desktop_lib::commands::custom_relay
