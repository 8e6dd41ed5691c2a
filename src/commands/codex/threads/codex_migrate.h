#pragma once

#include "bridge/commands.h"

// Codex lists only the threads of the provider that it uses. This gives threads of other providers
// to the one that Korvel has set up. Before anything is changed, Codex's database is copied as a
// whole.
namespace desktop_lib::commands::codex_migrate {

// Moves all threads of one provider to another. Gives how many; those that Codex has open stay for
// the next time. Fails in full sentences. Blocks.
std::uint64_t migrate_provider(const std::string& from, const std::string& to);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_migrate
