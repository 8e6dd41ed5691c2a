#pragma once

#include <vector>

#include "bridge/app.h"
#include "commands/codex/configuration/applied_snapshot.h"
#include "commands/codex/configuration/codex_merge.h"

// Writes Korvel's provider into Codex's "config.toml", and removes it again.
namespace desktop_lib::commands::codex {

// Makes Codex use Korvel's provider. Returns the user's settings that had to be changed for that.
// Codex's home folder must exist.
std::vector<codex_merge::ConfigChange> write_config_toml(const RelayConfig& config, App& app);

// Removes Korvel's providers from Codex's configuration, and restores the provider and the model
// that the user had before. If the user had none, Codex then uses OpenAI's service.
void cleanup_config_to_official();

// Deletes Korvel's list of models and removes it from Codex's configuration. If the configuration
// can't be changed, keeps both, because Codex doesn't start if the list that its configuration
// names is missing.
void remove_model_catalog();

// Removes two limits for the length of requests from Codex's configuration if an earlier version of
// Korvel has written them. They are too high: above a certain length, requests cost twice as much.
// Logs the result. Never throws.
void retire_stale_top_keys_on_startup(App& app);

}  // namespace desktop_lib::commands::codex
