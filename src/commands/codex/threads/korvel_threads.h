#pragma once

#include "bridge/app.h"
#include "commands/codex/threads/thread_moves.h"

// Moves Korvel's threads to another provider when the service is switched off, and back when it is
// switched on, because Codex lists only the threads of the provider that it uses. Korvel's threads
// are those that were begun while the service was on, or that the user has moved to Korvel's
// provider ("adopted").
namespace desktop_lib::commands::codex_migrate {

// Adopts threads: moves them to Korvel's provider and remembers their former one. Replaces models
// that Codex doesn't offer now. Returns and throws as `move_threads` does.
Moved adopt_threads(const Path& codex_home, const Path& database, std::vector<Move> moves,
                    std::string_view backup);

// Call this when Korvel's provider has been written into Codex's configuration. If the user had a
// provider with the same name, "custom", its threads now belong to Korvel's provider. So this
// function adopts them, unless the service was on before (`service_was_on`). The message of a
// Failure is a full sentence for the user. Blocks.
void take_custom_name(bool service_was_on);

// Lock this while switching the service on or off, from the first change of Codex's files to the
// last. In between, it isn't certain to which provider a thread belongs.
std::mutex& while_switching();

// Remembers when the service was switched on or off. A terminal server that was started before then
// doesn't notice the switch and has to be restarted. Call this after changing the provider in
// Codex's configuration, with `while_switching` locked. Never throws.
void note_switch();
// Moves Korvel's threads to the provider to which they belong according to Codex's present
// configuration. Call it with `while_switching` locked. Errors are logged, and `follow_codex` tries
// again. Never throws. Blocks.
void settle_threads();
// After each switch, moves the threads that had to wait because Codex had them open, and restarts
// an old terminal server. Never ends.
Task<void> follow_codex();
// If a terminal server still uses the switched-off service, lets it restart after this program has
// ended.
void on_exit(App& app);

// Returns how many threads Codex doesn't list yet after the service was switched off. Never throws.
// Blocks.
std::uint64_t count_unlisted_threads();

}  // namespace desktop_lib::commands::codex_migrate
