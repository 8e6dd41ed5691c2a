#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/sqlite.h"
#include "commands/codex/home.h"

// Codex's conversations, "threads" in its database, belong to a provider each. Codex lists only
// those of the one that it uses. This gives them to others.
namespace desktop_lib::commands::codex_migrate {

using codex::Path;

// Codex's database, or nothing when there is none. Fails in a full sentence when its path is one
// that SQLite would take for something else.
std::optional<Path> thread_database(const Path& codex_home);
bool has_column(const sqlite::Database& database, std::string_view name);

struct Thread {
    std::int64_t row = 0;
    std::string id, rollout_path, provider;
    std::optional<std::string> model;
};
// `condition` is about a row of `threads`. Fails in a full sentence.
std::vector<Thread> find_threads(const Path& database, const std::string& condition,
                                 sqlite::Values values);

// What a thread becomes.
struct Move {
    Thread thread;
    std::string provider;
    std::optional<std::string> model = std::nullopt;
    bool is_open = false;     // Codex may write more
    bool keeps_file = false;  // only the database changes
};

// The models that Codex offers now, and the one for threads whose model is gone.
struct Models {
    std::vector<std::string> offered;
    std::string target;  // empty: threads keep what they have

    std::optional<std::string> instead_of(const std::optional<std::string>& model) const;
};
// Asks Codex. Never fails.
Models current_models(const Path& codex_home);

// Leaves those that can be made now, and gives how many wait until Codex closes their threads. One
// whose file nobody may write can never be made; Codex can't open that either. Also notes which are
// open. Blocks.
std::size_t keep_possible(const Path& codex_home, std::vector<Move>& moves);

// Logs a problem only the first time, because what fails is tried again every second.
void log_once(const std::string& problem);
// Called when the service is switched: from then on, each problem is logged once more.
void forget_problems();
// Returns the failure's text without the path that the standard library adds.
std::string reason_of(const std::exception& failure);

struct Manner {
    // How a copy of the whole database is called that is made before anything is changed. Empty:
    // none is made.
    std::string_view backup = {};
    // Called with those that have moved, before others can see it.
    std::function<void(const std::vector<Move>&)> remember = {};
    std::chrono::milliseconds patience{10'000};  // while Codex writes into its database
};
struct Moved {
    std::uint64_t count = 0;
    std::optional<std::string> problem;  // why others have stayed
    Path backup = {};
};
// Each move counts for itself: one that fails keeps no other back. Without a backup it fails, in a
// full sentence, and nothing is changed. Blocks.
Moved move_threads(const Path& codex_home, const Path& database, std::vector<Move> moves,
                   const Manner& manner);

// Whether Codex has the thread open, or any.
bool is_open(const Path& codex_home, const std::string& thread_id);
bool any_is_open(const Path& codex_home);

}  // namespace desktop_lib::commands::codex_migrate
