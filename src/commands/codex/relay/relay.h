#pragma once

#include <string_view>

#include "bridge/commands.h"
#include "commands/codex/configuration/relay_status.h"
#include "commands/codex/relay/relay_config.h"

// Changes Codex's files so that Codex works through Korvel, or with the user's own settings again.
namespace desktop_lib::commands::codex {

// Returns whether it is safe to send an API key to this address. That is the case for any https
// address, and for http addresses of this computer.
bool is_safe_base_url(std::string_view address);

// Makes Codex work through Korvel. This function and the next three block.
RelayStatus apply_relay_config(App& app, const RelayConfig& config);
// Makes Codex work with the user's own settings again. `provider_id` is Codex's current provider,
// if the caller knows it. If Codex uses no provider, and its files contain neither Korvel's
// provider nor its API key, there is nothing to undo, and the provider settings and "auth.json"
// stay unchanged.
void clear_relay_config(const std::optional<std::string>& provider_id);
// Does the same, but only if the provider "custom" in Codex's configuration has an address with
// this port.
void clear_relay_config_at(std::uint16_t port);
// If Korvel ended while clear_relay_config was running, completes its work. Does the same if the
// user has taken Korvel's provider out of "config.toml" while Korvel was closed. Called when Korvel
// starts. Never throws.
void finish_clearing();

void on_start(App& app);
void add_relay_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex
