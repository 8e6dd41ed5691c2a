#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json/records.h"
#include "base/toml/document.h"

// What Korvel last made Codex use, kept in ".korvel-snapshot/snapshot.json" in Codex home. Whoever
// reports on Codex's configuration compares it with this.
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

// What the snapshot expects to find in "config.toml".
struct AppliedConfigExpectation {
    std::string provider_id;
    std::optional<std::string> provider_name, base_url, key_fingerprint;

    bool is_complete() const { return provider_name && base_url && key_fingerprint; }
};

void record_applied_config(const RelayConfig& config);
void forget_applied_config();

// These give nothing, or null, when there is no such snapshot. They never fail.
json::Value read_snapshot();
std::optional<AppliedConfigExpectation> applied_config_expectation();

// By this the snapshot recognises a key without holding it.
std::string secret_fingerprint(std::string_view secret);

// The text under a key of the provider's table.
std::optional<std::string> provider_string(const toml::Document& config, std::string_view provider,
                                           std::string_view key);

}  // namespace desktop_lib::commands::codex
