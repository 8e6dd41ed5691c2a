#pragma once

#include "bridge/app.h"
#include "commands/codex/threads/thread_moves.h"

// Codex lists only the threads of the provider that it uses. So these functions move Korvel's
// threads to another provider when Korvel's service is switched off, and back when it is switched
// on. Korvel's threads are those that were begun while the service was on, or that the user has
// moved to Korvel's provider ("adopted").
namespace desktop_lib::commands::codex_migrate {

// Adopts threads: moves them to Korvel's provider and remembers their former one. Replaces models
// that Codex doesn't offer now. Returns and throws as `move_threads` does.
Moved adopt_threads(const Path& codex_home, const Path& database, std::vector<Move> moves,
                    std::string_view backup);

// Call this when Korvel's provider has been written into Codex's configuration. If the user had a
// provider with the same name, "custom", its threads now belong to Korvel's provider. So this
// function remembers them as Korvel's threads, unless Korvel's service was already on before
// (`service_was_on`). The message of a Failure is a full sentence for the user. Blocks.
void take_custom_name(bool service_was_on);

// Lock this while switching Korvel's service on or off, from the first change of Codex's files to
// the last. In between, it isn't certain to which provider a thread belongs.
std::mutex& while_switching();

// Remembers when Korvel's service was switched on or off. If Codex's terminal server was started
// before, it still uses the former provider and has to be restarted. Call this after changing the
// provider in Codex's configuration, with `while_switching` locked. Never throws.
void note_switch();
// Moves Korvel's threads to Korvel's provider if Korvel's service is on, or else to the user's
// providers. Call it with `while_switching` locked. Errors are logged, and `follow_codex` tries
// again. Never throws. Blocks.
void settle_threads();
// Whenever Korvel's service has been switched on or off, moves the threads that had to wait because
// Codex had them open, and restarts Codex's terminal server if it still uses the former provider.
// Also restarts the server when Korvel has changed Codex's menu of models, because the server reads
// the menu only when it starts. Never ends.
Task<void> follow_codex();
// If Codex's terminal server still uses Korvel's service after it was switched off, lets the server
// restart once it isn't busy, even if Korvel has ended by then.
void on_exit(App& app);

// Returns how many of Korvel's threads Codex doesn't list, because they haven't moved to the user's
// providers yet since Korvel's service was switched off. Never throws. Blocks.
std::uint64_t count_unlisted_threads();

}  // namespace desktop_lib::commands::codex_migrate
