#pragma once

#include "bridge/commands.h"

// Moves ("migrates") threads from other providers to Korvel's provider, because Codex lists only
// the threads of the provider that it uses. Makes a backup of Codex's whole database before any
// change. All files in this folder deal with such moves, so they share the namespace
// `codex_migrate`.
namespace desktop_lib::commands::codex_migrate {

// Moves all threads of one provider to another and returns their number. Leaves out threads that
// can't be moved while Codex has them open. The message of a Failure is a full sentence for the
// user. Blocks.
std::uint64_t migrate_provider(const std::string& from, const std::string& to);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_migrate
