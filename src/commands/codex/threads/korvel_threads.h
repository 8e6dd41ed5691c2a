#pragma once

#include "bridge/app.h"
#include "commands/codex/threads/thread_moves.h"

// Codex lists only the conversations of the provider that it uses. So those that were led through
// Korvel go to another one when the service is switched off: to the one that they came from, else
// to the one that Codex uses then. When the service is back, they are too.
namespace desktop_lib::commands::codex_migrate {

// Makes these moves to Korvel's provider, with models that Codex offers now, and keeps where the
// threads came from. Otherwise as `move_threads`.
Moved adopt_threads(const Path& codex_home, const Path& database, std::vector<Move> moves,
                    std::string_view backup);

// To be called when Korvel's provider stands in Codex's configuration. Unless it `was_there`
// before, one of the user's own may have had its name: then Codex takes the threads for Korvel's
// already, and they are adopted. Fails in full sentences. Blocks.
void take_name(bool was_there);

// Held from the first change of Codex's files to the last: until then nobody can tell where threads
// belong.
std::mutex& while_switching();

// To be called, as the next one too, by whoever holds that, when Codex's configuration has begun to
// lead elsewhere: whatever Codex has open knows nothing of it. Never fails.
void note_switch();
// Brings Korvel's threads in line with Codex's configuration as it is now. Never fails: what goes
// wrong is logged, and tried again. Blocks.
void settle_threads();
// Goes on with that as long as the program runs, for what Codex has open.
Task<void> follow_codex();
// Leaves the rest to Codex's own programs.
void on_exit(App& app);

// How many are not yet where Codex lists them, now that the service is off. Never fails. Blocks.
std::uint64_t threads_left();

}  // namespace desktop_lib::commands::codex_migrate
