#pragma once

#include <optional>
#include <string>
#include <vector>

#include "bridge/app.h"
#include "commands/codex/configuration/codex_merge.h"

// What Korvel writes into Codex's "config.toml" to make Codex use its service, and how that leaves
// again.
namespace desktop_lib::commands::codex {

// The service that Codex is to use: the local proxy, or a relay.
struct RelayConfig {
    std::string base_url, api_key, model;
    std::string provider_id;  // what pages call it; Codex always knows it as "custom"
    std::string provider_name;
    std::optional<std::string> via;  // how the request was made, for the status

    static constexpr auto fields = std::tuple{
        json::required("baseUrl", &RelayConfig::base_url),
        json::required("apiKey", &RelayConfig::api_key),
        json::required("model", &RelayConfig::model),
        json::required("providerId", &RelayConfig::provider_id),
        json::required("providerName", &RelayConfig::provider_name),
        json::optional("via", &RelayConfig::via),
    };
};

// Makes the service Codex's model provider. Gives what of the user's own settings had to change for
// that. Codex home must exist.
std::vector<codex_merge::ConfigChange> write_config_toml(const RelayConfig& config, App& app);

// Takes our providers out, and the model settings with them where one was in use: Codex falls back
// to its own service. Everything else stays.
void cleanup_config_to_official();

// Codex does not start while its configuration names a list of models that is gone. This deletes
// ours and every mention of it, or leaves both.
void remove_model_catalog();

// Removes two limits that an earlier version has written and that make long requests cost twice.
// Tells about it on standard error and never fails.
void retire_stale_top_keys_on_startup(App& app);

// Whether Codex uses what Korvel has written. Never fails: doubt means no.
bool relay_currently_applied();

}  // namespace desktop_lib::commands::codex
