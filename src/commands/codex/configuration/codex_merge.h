#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/records.h"
#include "base/toml/document.h"

// Finds out which settings in Codex's "config.toml" are Korvel's and which are the user's, and
// checks that an edit keeps the user's settings.
namespace desktop_lib::commands::codex_merge {

// The name of Korvel's provider in Codex's configuration, and its name in an earlier version.
constexpr std::string_view korvel_provider = "custom", old_korvel_provider = "relay";

// The settings of Codex that belong to a provider. Korvel replaces and removes them together with
// the provider.
constexpr std::array<std::string_view, 4> provider_settings = {
    "model_provider",
    "model",
    "model_context_window",
    "model_auto_compact_token_limit",
};

// What `config_written_by` returns for a provider that Korvel has written. It is the value of
// "x-korvel-client" in `network_route::client_headers`.
constexpr auto korvel_writer = "desktop";

// A setting of the user's that Korvel had to change. The page tells the user about it.
struct ConfigChange {
    std::string code, detail, reason;

    static constexpr auto fields = std::tuple{
        json::required("code", &ConfigChange::code),
        json::required("detail", &ConfigChange::detail),
        json::required("reason", &ConfigChange::reason),
    };
};

// Returns the name of the program that has written the provider, as the provider's HTTP header
// "x-korvel-client" gives it. Returns nothing if there is no such header.
std::optional<std::string> config_written_by(const toml::Document& config,
                                             std::string_view provider_id);

// Returns whether `path`, the value of "model_catalog_json", names Korvel's list of models.
// Compares only the file's name, not its folder.
bool is_our_model_catalog(std::string_view path);

// Returns those of the user's settings in a "config.toml" that Korvel replaces when it connects
// Codex to its proxy: the active provider, the profile, the list of models, and the user's provider
// if that is named "custom", as Korvel's is. Returns an empty text if there are none.
std::string user_part(const std::string& text);

// What an edit may remove, besides keys such as "model", which every edit may remove.
struct Removals {
    std::vector<std::string> provider_ids, top_keys;
};

// Throw if the new text has lost tables or top-level keys of the old one, repeats a header or isn't
// valid TOML. The first function lets sub-tables of the given provider disappear.
void verify_preserved(std::string_view old_text, std::string_view new_text,
                      std::string_view provider_id);
void verify_preserved(std::string_view old_text, std::string_view new_text,
                      const Removals& removals);

}  // namespace desktop_lib::commands::codex_merge
