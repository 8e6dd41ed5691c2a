#pragma once

#include "bridge/app.h"
#include "commands/codex/threads/thread_moves.h"

// Codex opens only conversations whose provider its configuration has. So those that were led
// through Korvel go to another one when the service is switched off: to the one that they came
// from, else to the one that Codex uses then. When the service is back, they are too.
namespace desktop_lib::commands::codex_migrate {

// Keeps where adopted threads came from. The file is written when this returns.
void remember_adopted(const Path& codex_home, const std::vector<Move>& moves);

// Brings Korvel's threads in line with Codex's configuration as it is now. What can't move while
// Codex has it open follows when Codex closes it. Never fails: what goes wrong is logged, and tried
// again at the next start. Blocks.
void settle_threads();
// Lets the others follow, as long as the program runs.
Task<void> follow_codex();

}  // namespace desktop_lib::commands::codex_migrate
