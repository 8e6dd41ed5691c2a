#pragma once

#include <vector>

#include "bridge/app.h"
#include "commands/codex/configuration/applied_snapshot.h"
#include "commands/codex/configuration/codex_merge.h"

// What Korvel writes into Codex's "config.toml" to make Codex use its service, and how that leaves
// again.
namespace desktop_lib::commands::codex {

// Makes the service Codex's model provider. Gives what of the user's own settings had to change for
// that. Codex home must exist.
std::vector<codex_merge::ConfigChange> write_config_toml(const RelayConfig& config, App& app);

// Takes our providers out, and the model settings with them where one was in use: Codex falls back
// to what the user had before, else to its own service. Everything else stays.
void cleanup_config_to_official();

// Codex does not start while its configuration names a list of models that is gone. This deletes
// ours and every mention of it, or leaves both.
void remove_model_catalog();

// Removes two limits that an earlier version has written and that make long requests cost twice.
// Tells about it on standard error and never fails.
void retire_stale_top_keys_on_startup(App& app);

}  // namespace desktop_lib::commands::codex
