#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/sqlite.h"
#include "commands/codex/home.h"

// Moves threads to other providers. In Codex's database, each thread belongs to a provider, and
// Codex lists only the threads of the provider that it uses.
namespace desktop_lib::commands::codex_migrate {

using codex::Path;

// Returns the path of Codex's database, or nothing if it doesn't exist. Throws if the path contains
// characters that SQLite would misunderstand, such as "?".
std::optional<Path> thread_database(const Path& codex_home);
bool has_column(const sqlite::Database& database, std::string_view name);

struct Thread {
    std::int64_t row = 0;
    std::string id, rollout_path, provider;
    std::optional<std::string> model;
};
// Returns the threads for which `condition` holds, an SQL expression on a row of the table
// `threads`. The message of a Failure is a full sentence for the user.
std::vector<Thread> find_threads(const Path& database, const std::string& condition,
                                 sqlite::Values values);

// A thread, and the provider and model that it gets.
struct Move {
    Thread thread;
    std::string provider;
    std::optional<std::string> model = std::nullopt;
    bool is_open = false;     // Codex has the thread open and may write more.
    bool keeps_file = false;  // Only the database changes, not the rollout file.
};

// The models that Codex offers now, and the one that replaces a thread's model if Codex doesn't
// offer that.
struct Models {
    std::vector<std::string> offered;
    std::string replacement;  // Empty: models aren't replaced.

    std::optional<std::string> instead_of(const std::optional<std::string>& model) const;
};
// Gets the list of models from Codex. Never throws.
Models current_models(const Path& codex_home);

// Removes the moves that can't be made now. Returns how many of these have to wait until Codex
// closes the thread. The others can never be made, because the thread's file can't be written. Also
// sets `is_open` of each move. Blocks.
std::size_t remove_impossible(const Path& codex_home, std::vector<Move>& moves);

// Logs a problem only the first time, because what fails is tried again every second.
void log_once(const std::string& problem);
// Call this when Korvel's service is switched on or off. After that, `log_once` logs each problem
// once again.
void forget_problems();
// Returns the failure's text without the path that the standard library adds.
std::string reason_of(const std::exception& failure);

struct MoveOptions {
    // The name of a backup of the whole database, which is made before any change. Empty: no
    // backup.
    std::string_view backup = {};
    // Called with the threads that have moved, before the change of the database is committed.
    std::function<void(const std::vector<Move>&)> remember = {};
    std::chrono::milliseconds timeout{10'000};  // The longest wait while Codex uses the database.
};
struct Moved {
    std::uint64_t count = 0;
    std::size_t waiting = 0;             // Threads that Codex has opened in the meantime.
    std::optional<std::string> problem;  // Why some threads have not moved.
    Path backup = {};
};
// Makes the moves. If one fails, the others are still made. If the backup fails, throws a Failure
// with a full sentence for the user, and changes nothing. Blocks.
Moved move_threads(const Path& codex_home, const Path& database, std::vector<Move> moves,
                   const MoveOptions& options);

// Returns whether Codex has this thread open. Once this function has found a thread open, it
// returns true until it has found the thread closed four times, at intervals of at least a second,
// because Codex also closes a thread for a moment while the user edits a message. If the program
// that had the thread open has ended, the thread counts as closed at once.
bool is_open(const Path& codex_home, const std::string& thread_id);
// Returns whether Codex has at least one thread open, in the same sense.
bool any_is_open(const Path& codex_home);
// Makes threads that Codex has closed count as closed at once. Call this if the user has quit
// Codex.
void forget_closed_threads();

}  // namespace desktop_lib::commands::codex_migrate
