#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/sqlite.h"
#include "commands/codex/home.h"

// Codex's conversations, "threads" in its database, belong to a provider each. Codex opens only
// those whose provider its configuration has, and lists those of the one that it uses. This gives
// them to others. The database is copied as a whole before.
namespace desktop_lib::commands::codex_migrate {

using codex::Path;

// The provider that Korvel sets up in Codex.
constexpr std::string_view our_provider = "custom";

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
};

// The models that Codex offers now, and the one for threads whose model is gone.
struct Models {
    std::vector<std::string> offered;
    std::string target;  // empty: threads keep what they have

    std::optional<std::string> instead_of(const std::optional<std::string>& model) const;
};
// Asks Codex. Never fails.
Models current_models(const Path& codex_home);

struct Manner {
    std::string_view backup;        // how the database's copy is called
    std::size_t most_backups = -1;  // the oldest go
    // Called with those that have moved, before others can see it.
    std::function<void(const std::vector<Move>&)> remember = {};
};
struct Moved {
    std::uint64_t count = 0;
    std::vector<std::string> open;       // the ids of those that Codex has open: they have stayed
    std::optional<std::string> problem;  // why others have stayed
    Path backup = {};
};
// Codex would go on writing into the file of an open thread, and restores its provider.
bool is_open(const Path& codex_home, const std::string& thread_id);

// Without a backup it fails, in a full sentence, and nothing is changed. Nothing moves, and no
// backup is made, while Codex has all of them open. Blocks.
Moved move_threads(const Path& codex_home, const Path& database, std::vector<Move> moves,
                   const Manner& manner);

}  // namespace desktop_lib::commands::codex_migrate
