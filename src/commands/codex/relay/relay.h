#pragma once

#include <string_view>

#include "bridge/commands.h"
#include "commands/codex/configuration/relay_status.h"
#include "commands/codex/relay/relay_config.h"

// Points Codex at Korvel's service, takes that back, and tells how things stand.
namespace desktop_lib::commands::codex {

// Whether a key may be sent there: any https address, http only to this machine.
bool is_safe_base_url(std::string_view address);

// These block.
RelayStatus apply_relay_config(App& app, const RelayConfig& config);
// Whatever provider is active when none is named.
void clear_relay_config(const std::optional<std::string>& provider_id);
// At the start: does the rest when the program ended in the middle of clearing. Never fails.
void finish_clearing();

void on_start(App& app);
void add_relay_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex
