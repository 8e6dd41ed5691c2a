#pragma once

#include <optional>
#include <string>
#include <vector>

#include "commands/codex/configuration/codex_merge.h"

namespace desktop_lib::commands::codex {

// How Codex's configuration can differ from what Korvel has applied.
enum class Drift {
    model_provider_mismatch,
    provider_missing,
    base_url_mismatch,
    bearer_token_mismatch,
};
constexpr auto json_names(Drift) {
    return std::array{
        json::named("modelProviderMismatch", Drift::model_provider_mismatch),
        json::named("providerMissing", Drift::provider_missing),
        json::named("baseUrlMismatch", Drift::base_url_mismatch),
        json::named("bearerTokenMismatch", Drift::bearer_token_mismatch),
    };
}

// Which model service Codex uses, and whether that is what Korvel has applied.
struct RelayStatus {
    std::optional<std::string> active_provider, base_url;
    bool has_api_key = false;
    std::string config_path, auth_path;
    std::optional<std::string> applied_via;
    // The user's settings that Korvel has just changed to connect Codex to its proxy. Empty if the
    // status was only read.
    std::vector<codex_merge::ConfigChange> config_changes;
    // The name of the program that wrote the active provider. Korvel's is `korvel_writer`.
    std::optional<std::string> config_owner;
    bool third_party_switcher = false;  // CC Switch, which changes the same files, is installed.
    bool config_readable = false;
    std::vector<Drift> link_drift;

    static constexpr auto fields = std::tuple{
        json::optional("activeProvider", &RelayStatus::active_provider),
        json::optional("baseUrl", &RelayStatus::base_url),
        json::required("hasApiKey", &RelayStatus::has_api_key),
        json::required("configPath", &RelayStatus::config_path),
        json::required("authPath", &RelayStatus::auth_path),
        json::optional("appliedVia", &RelayStatus::applied_via),
        json::required("configChanges", &RelayStatus::config_changes),
        json::optional("configOwner", &RelayStatus::config_owner),
        json::required("thirdPartySwitcher", &RelayStatus::third_party_switcher),
        json::required("configReadable", &RelayStatus::config_readable),
        json::required("linkDrift", &RelayStatus::link_drift),
    };
};

// Reads Codex's files again. Throws only if Codex has no home folder.
RelayStatus read_status();

// Returns whether Codex works through Korvel, that is, whether Korvel has written the provider that
// Codex uses. Returns false if Codex's configuration can't be read. Never throws.
bool relay_currently_applied();

}  // namespace desktop_lib::commands::codex
