/*
 * Counts the threads that belong to other providers, and moves threads between providers. Both
 * `adopt` and `migrate_provider` look up threads in Codex's database, drop the moves that
 * `remove_impossible` rules out, and pass the rest on together with the name for the backup. They
 * differ in how they report trouble: the commands for adoption put it into their result, while
 * `migrate_provider` throws.
 */
#include "commands/codex/threads/codex_migrate.h"

#include "base/paths.h"
#include "commands/codex/threads/korvel_threads.h"
#include "commands/codex/threads/provider_alias.h"
#include "commands/codex/threads/thread_moves.h"

namespace desktop_lib::commands::codex_migrate {

using namespace std::chrono_literals;

namespace {

constexpr auto backup_name = "state-before-provider-migration";

struct LegacyThreads {
    std::int64_t active = 0, archived = 0;

    static constexpr auto fields = std::tuple{
        json::required("active", &LegacyThreads::active),
        json::required("archived", &LegacyThreads::archived),
    };
};

struct Adoption {
    std::uint64_t migrated = 0;
    std::optional<std::string> skipped;  // Why some threads weren't moved.

    static constexpr auto fields = std::tuple{
        json::required("migrated", &Adoption::migrated),
        json::optional("skipped", &Adoption::skipped),
    };
};

// The threads of other providers: their number, and an SQL condition for those that can be moved to
// Korvel's provider.
struct Legacy {
    // Includes archived threads, although `condition` leaves them out.
    LegacyThreads count;
    std::string condition;  // On a row of the table `threads`. ?1 stands for `korvel_provider`.
};

Legacy find_legacy(const Path& path) {
    const auto database = sqlite::Database::open_read_only(path, 1500ms);
    // Without this column, "0" makes every thread count as active.
    const auto is_archived = has_column(database, "archived") ? "archived <> 0" : "0";
    // `sum` gives null if no row matches, hence `coalesce`. A query like this returns exactly one
    // row even then, so `counts` can be dereferenced below.
    const auto counts = database.first<std::int64_t, std::int64_t>(
        fmt::format("select coalesce(sum(not ({0})), 0), coalesce(sum({0}), 0) from threads "
                    "where model_provider <> ?1",
                    is_archived),
        {korvel_provider});
    return {.count = {std::get<0>(*counts), std::get<1>(*counts)},
            .condition = fmt::format("model_provider <> ?1 and not ({})", is_archived)};
}

LegacyThreads codex_legacy_thread_count() {
    try {
        const auto database = thread_database(codex::codex_dir());
        return database ? find_legacy(*database).count : LegacyThreads();
    } catch (const Failure&) {
        // A database that can't be read counts like a missing one: no threads.
        return {};
    }
}

constexpr auto all_open = "这些对话正在 Codex 中打开，请退出 Codex 后重试";
constexpr auto none_writable = "这些对话的文件无法写入，Codex 也无法打开它们";

// Call this only if `moved.problem` is set.
std::string problem_of(const Moved& moved, std::string_view what_failed) {
    return fmt::format("{}(备份在 {}): {}", what_failed, paths::text_of(moved.backup),
                       *moved.problem);
}

Adoption adopt(const Path& codex_home) {
    const auto database = thread_database(codex_home);
    if (!database) return {};
    Legacy legacy;
    try {
        legacy = find_legacy(*database);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("读取会话库失败: {}", failure.message()));
    }
    // Archived threads alone are no reason to go on: with 0 active and 5 archived ones, nothing is
    // moved and nothing reported.
    if (legacy.count.active == 0) return {};

    std::vector<Move> moves;
    for (auto& thread : find_threads(*database, legacy.condition, {korvel_provider})) {
        moves.push_back({std::move(thread), std::string(korvel_provider)});
    }
    // Shortens `moves` itself. The number of open threads only serves to choose the message if no
    // move is left.
    const auto open = remove_impossible(codex_home, moves);
    if (moves.empty()) return {.skipped = open > 0 ? all_open : none_writable};

    const auto moved = adopt_threads(codex_home, *database, std::move(moves), backup_name);
    // The count goes along with the problem, so that the user also learns of threads that were
    // moved.
    if (moved.problem) return {moved.count, problem_of(moved, "接入失败")};
    return {moved.count};
}

Adoption adopt_codex_legacy_threads() {
    // Held until the adoption has ended, including the lookup, so that the list of threads and the
    // moves belong together.
    const std::scoped_lock alone(while_switching());
    const auto codex_home = codex::codex_dir();
    // If a thread was open, we asked the user to quit Codex, and that may be done just now.
    forget_closed_threads();
    try {
        return adopt(codex_home);
    } catch (const Failure& failure) {
        // This covers failures at any step of `adopt`, so the caller gets a result with a reason
        // in place of an exception.
        return {.skipped = failure.message()};
    }
}

}  // namespace

std::uint64_t migrate_provider(const std::string& from, const std::string& to) {
    const auto codex_home = codex::codex_dir();
    const auto database = thread_database(codex_home);
    if (!database) return 0;
    std::vector<Move> moves;
    for (auto& thread : find_threads(*database, "model_provider = ?1", {from})) {
        // Copy the model first: braces are evaluated from left to right, so `thread` has been
        // moved from when the third member is set.
        const auto model = thread.model;
        moves.push_back({std::move(thread), to, model});
    }
    // The threads dropped here keep their provider and aren't reported. If none is left, the
    // result is 0, as if there had been none.
    remove_impossible(codex_home, moves);
    if (moves.empty()) return 0;
    const auto moved =
        move_threads(codex_home, *database, std::move(moves), {.backup = backup_name});
    // Threads that were moved before the problem stay moved. Another call finds only the rest,
    // because it searches by the old provider.
    if (moved.problem) throw Failure(problem_of(moved, "迁移失败"));
    return moved.count;
}

void add_commands(Commands& commands) {
    commands.in_background("codex_legacy_thread_count", codex_legacy_thread_count);
    commands.in_background("adopt_codex_legacy_threads", adopt_codex_legacy_threads);
    commands.in_background("codex_threads_left", count_unlisted_threads);
}

}  // namespace desktop_lib::commands::codex_migrate
