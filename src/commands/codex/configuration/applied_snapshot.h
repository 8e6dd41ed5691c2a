#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json/records.h"
#include "base/toml/document.h"

// What Korvel last wrote into Codex's configuration, kept as a snapshot in
// ".korvel-snapshot/snapshot.json" in Codex's home folder. Status reports compare the configuration
// with it.
namespace desktop_lib::commands::codex {

// The provider that Korvel writes into Codex's configuration. The page passes the address of
// Korvel's proxy as `base_url`, and the key for that proxy as `api_key`.
struct RelayConfig {
    std::string base_url, api_key, model;
    std::string provider_id;  // For the page only. Codex's configuration always has "custom".
    std::string provider_name;
    std::optional<std::string> via;  // "proxy" if `base_url` is the proxy's.

    static constexpr auto fields = std::tuple{
        json::required("baseUrl", &RelayConfig::base_url),
        json::required("apiKey", &RelayConfig::api_key),
        json::required("model", &RelayConfig::model),
        json::required("providerId", &RelayConfig::provider_id),
        json::required("providerName", &RelayConfig::provider_name),
        json::optional("via", &RelayConfig::via),
    };
};

// What Codex's "config.toml" should contain, according to Korvel's record ("snapshot") of what it
// last wrote there.
struct AppliedConfigExpectation {
    std::string provider_id;
    std::optional<std::string> provider_name, base_url, key_fingerprint;

    bool is_complete() const { return provider_name && base_url && key_fingerprint; }
};

void record_applied_config(const RelayConfig& config);
void forget_applied_config();

// Read the snapshot that record_applied_config writes. Return null or nothing if it is missing or
// unreadable. Never throw.
json::Value read_snapshot();
std::optional<AppliedConfigExpectation> applied_config_expectation();

// Returns a hash of an API key. The snapshot contains this hash instead of the key itself.
std::string secret_fingerprint(std::string_view secret);

// Returns the text under `key` in the provider's table of Codex's "config.toml", if there is one.
std::optional<std::string> provider_string(const toml::Document& config, std::string_view provider,
                                           std::string_view key);

}  // namespace desktop_lib::commands::codex
