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

// Removes Korvel's providers. If Codex used one of them, also removes its model settings and
// restores the user's previous ones. If there are none, Codex then uses OpenAI's service.
// Everything else stays.
void cleanup_config_to_official();

// Deletes Korvel's list of models and removes it from Codex's configuration. If the configuration
// can't be changed, keeps both: Codex doesn't start if its list is missing.
void remove_model_catalog();

// Removes two limits that an earlier version of Korvel has written. They allow long requests, which
// cost twice as much. Logs the result. Never throws.
void retire_stale_top_keys_on_startup(App& app);

}  // namespace desktop_lib::commands::codex
