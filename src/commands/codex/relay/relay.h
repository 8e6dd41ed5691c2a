#pragma once

#include <string_view>

#include "bridge/commands.h"
#include "commands/codex/configuration/relay_status.h"
#include "commands/codex/relay/relay_config.h"

// Switches the service on and off in Codex's files.
namespace desktop_lib::commands::codex {

// Returns whether a key may be sent to this address: any https address, or an http address of this
// computer.
bool is_safe_base_url(std::string_view address);

// Switches the service on. This function and the next two block.
RelayStatus apply_relay_config(App& app, const RelayConfig& config);
// Switches the service off. Without `provider_id`, Codex's settings are changed only if it uses any
// provider or still has Korvel's key.
void clear_relay_config(const std::optional<std::string>& provider_id);
// Finishes switching the service off if the program ended in the middle of that. Called when the
// program starts. Never throws.
void finish_clearing();

void on_start(App& app);
void add_relay_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex
