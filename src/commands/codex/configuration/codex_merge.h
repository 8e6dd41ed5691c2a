#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/records.h"
#include "base/toml/document.h"

// Whether an edit of Codex's "config.toml" has kept what is not ours, and what it had to change.
namespace desktop_lib::commands::codex_merge {

// The provider that Korvel sets up in Codex, and the one of an earlier version.
constexpr std::string_view our_provider = "custom", old_provider = "relay";

// A setting of the user's that an edit had to touch, told to the user.
struct ConfigChange {
    std::string code, detail, reason;

    static constexpr auto fields = std::tuple{
        json::required("code", &ConfigChange::code),
        json::required("detail", &ConfigChange::detail),
        json::required("reason", &ConfigChange::reason),
    };
};

// Who wrote the provider's table: the tag that Korvel puts among its headers, "desktop". Nothing
// for tables of others.
std::optional<std::string> config_written_by(const toml::Document& config,
                                             std::string_view provider_id);

// Whether "model_catalog_json" names our own list of models, in whatever folder.
bool is_our_model_catalog(std::string_view path);

// What the text says of the user's own that our service displaces: his provider, profile and list
// of models in use, and all of a provider that has our provider's name. Empty when there is none.
std::string own_part(const std::string& text);

// What an edit may remove besides the keys that every edit manages, such as "model".
struct Removals {
    std::vector<std::string> provider_ids, top_keys;
};

// These fail when the new text has lost tables or top-level keys of the old one, repeats a header
// or is no TOML. The first one lets the sub-tables of one provider go.
void verify_preserved(std::string_view old_text, std::string_view new_text,
                      std::string_view provider_id);
void verify_preserved(std::string_view old_text, std::string_view new_text,
                      const Removals& removals);

}  // namespace desktop_lib::commands::codex_merge
