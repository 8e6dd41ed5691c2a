#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "base/toml/document.h"
#include "commands/codex/configuration/relay_config.h"

// What Korvel last made Codex use, kept in ".korvel-snapshot/snapshot.json" in Codex home. Whoever
// reports on Codex's configuration compares it with this.
namespace desktop_lib::commands::codex {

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
