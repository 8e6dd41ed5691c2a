#include "commands/zelvo/zelvo_codex/threads.h"

#include <sqlite3.h>

#include "base/files.h"
#include "base/paths.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "base/times.h"
#include "commands/codex/home.h"
#include "commands/codex/rollout/lifecycle.h"

namespace desktop_lib::commands::zelvo_codex {

using namespace std::chrono_literals;

namespace {

// ---- Codex's database

// The name that Codex's own lists show for a thread.
constexpr std::string_view shown_title =
    "coalesce(nullif(trim(name), ''), nullif(trim(title), ''), nullif(trim(preview), ''))";
constexpr std::string_view updated_ms = "coalesce(nullif(updated_at_ms, 0), updated_at * 1000)";

// Returns whether the database has all columns that the statement uses.
bool has_columns_of(const sqlite::Database& database, std::string_view sql) {
    try {
        database.prepare(sql);
        return true;
    } catch (const sqlite::Error& error) {
        if (error.code != SQLITE_ERROR) throw;
        return false;
    }
}

// Prepares `sql`, or `older_sql` if the database of an older Codex lacks columns.
sqlite::Statement prepare_either(const sqlite::Database& database, std::string_view sql,
                                 std::string_view older_sql) {
    return database.prepare(has_columns_of(database, sql) ? sql : older_sql);
}

std::string title_of(const std::optional<std::string>& title) {
    return text::clamp_text(text::trim(title.value_or("")), 200);
}

// Returns the column's text, or an empty text if the column has another type.
std::string text_or_empty(const sqlite::Row& row, int column) {
    try {
        return row.get<std::optional<std::string>>(column).value_or("");
    } catch (const sqlite::Error&) {
        return "";
    }
}

}  // namespace

std::string listable_thread_predicate(const sqlite::Database& database) {
    std::vector<std::string_view> clauses;
    if (has_columns_of(database, "select thread_source from threads limit 1")) {
        clauses.push_back(
            "coalesce(nullif(trim(thread_source), ''), 'user') "
            "not in ('subagent', 'guardian_review', 'memory_consolidation', 'tui_side_chat')");
    }
    if (has_columns_of(database, "select source from threads limit 1")) {
        clauses.push_back(
            "(case when substr(trim(source), 1, 1) = '{' then trim(source) like '{\"custom\":%' "
            "else trim(source) <> '' and trim(source) <> 'exec' end)");
    }
    return clauses.empty() ? "1 = 1" : fmt::format("{}", fmt::join(clauses, " and "));
}

namespace {

// Returns nothing if the database can't be opened.
std::optional<sqlite::Database> open_readonly(const Path& state_db) {
    using namespace std::chrono_literals;
    const auto& name = state_db.native();
    // Refuse a path with "?" or "#". A program that opens the database by a URI would cut the path
    // off at these characters, and would use another file than we do.
    if (name.find_first_of("?#") != name.npos || !text::is_valid_utf8(name)) return {};
    try {
        return sqlite::Database::open_read_only(state_db, 1500ms);
    } catch (const sqlite::Error&) {
        return {};
    }
}

}  // namespace

// ---- Projects

std::optional<std::string> project_for_cwd(const std::string& cwd, const Projects& projects) {
    const Path folder(text::trim(cwd));
    const CodexProjectInput* innermost = nullptr;
    std::size_t depth = 0;
    for (const auto& project : projects) {
        const Path root(text::trim(project.path));
        if (!paths::is_inside(folder, root)) continue;
        const auto project_depth = paths::components(root).size();
        if (innermost && project_depth <= depth) continue;
        innermost = &project;
        depth = project_depth;
    }
    return innermost ? std::optional(innermost->id) : std::nullopt;
}

// ---- One thread

std::optional<CodexThreadScope> codex_thread_scope(const Path& state_db, const Projects& projects,
                                                   const std::string& thread_id) {
    if (text::trim(thread_id).empty() || thread_id.size() > 128 || projects.empty()) return {};
    const auto database = open_readonly(state_db);
    if (!database) return {};
    try {
        const auto listable = listable_thread_predicate(*database);
        const auto statement = prepare_either(
            *database,
            fmt::format(
                "select {}, cwd, rollout_path, {} from threads where id = ?1 and {} limit 1",
                shown_title, updated_ms, listable),
            fmt::format("select title, cwd, rollout_path, updated_at * 1000 from threads "
                        "where id = ?1 and {} limit 1",
                        listable));
        for (const auto& row : statement.query({thread_id})) {
            CodexThreadScope scope{.rollout_path = row.get<std::string>(2),
                                   .title = title_of(row.get<std::optional<std::string>>(0)),
                                   .cwd = row.get<std::string>(1),
                                   .updated_at_ms = row.get<std::int64_t>(3)};
            const auto project = project_for_cwd(scope.cwd, projects);
            if (!project) return {};
            scope.project_id = *project;
            return scope;
        }
    } catch (const sqlite::Error&) {
        // Treat the thread as missing: the database is locked, or from an unknown version of Codex.
    }
    return {};
}

CodexThreadStatus thread_status_of(const std::string& rollout_path, std::int64_t now_ms,
                                   const std::string& thread_id) {
    constexpr std::int64_t silent_for_ms = 600'000;
    const Path rollout(text::trim(rollout_path));
    const auto modified = codex_rollout::modified_ms(rollout);
    if (!modified || now_ms - *modified > silent_for_ms) return CodexThreadStatus::idle;
    const auto latest = codex_rollout::latest_lifecycle_event(rollout, thread_id);
    const bool runs =
        latest && latest->event && latest->event->kind == codex_rollout::RolloutKind::task_started;
    return runs ? CodexThreadStatus::running : CodexThreadStatus::idle;
}

bool codex_thread_running(const Path& state_db, const std::string& thread_id) {
    const std::string id(text::trim(thread_id));
    const auto database = id.empty() ? std::nullopt : open_readonly(state_db);
    if (!database) return false;
    try {
        const auto rollout =
            database->first<std::string>("select rollout_path from threads where id = ?1", {id});
        return rollout &&
               thread_status_of(*rollout, times::now_ms(), id) == CodexThreadStatus::running;
    } catch (const sqlite::Error&) {
        return false;
    }
}

CodexWriterState codex_writer_state(const Path& codex_home, const Path& state_db,
                                    const std::string& thread_id) {
    using enum CodexWriterState;
    const auto id = text::trim(thread_id);
    if (id.empty() || id.contains("..") || id.find_first_of("/\\") != id.npos) return unknown;

    const auto lock = codex_home / codex::thread_locks / fmt::format("{}.lock", id);
    try {
        // If we can take the lock, no program has the thread open. We release it at once.
        if (!files::is_file(lock) || files::Lock::take(lock, 0ms)) return writable;
    } catch (const SystemFailure&) {
        return unknown;
    }
    return codex_thread_running(state_db, thread_id) ? local_running : local_writer_idle;
}

// ---- Many threads

std::vector<CodexThreadSummary> list_codex_threads(const Path& state_db, const Projects& projects) {
    constexpr std::size_t most = 200, most_looked_at = 20;
    std::vector<CodexThreadSummary> threads;
    const auto now = times::now_ms();
    const auto database = projects.empty() ? std::nullopt : open_readonly(state_db);
    if (!database) return threads;
    try {
        const auto listable = listable_thread_predicate(*database);
        const auto statement = prepare_either(
            *database,
            fmt::format("select id, {0}, cwd, {1}, rollout_path from threads "
                        "where archived = 0 and {2} and {0} is not null "
                        "order by recency_at_ms desc, updated_at_ms desc limit 1000",
                        shown_title, updated_ms, listable),
            fmt::format("select id, title, cwd, updated_at * 1000, rollout_path from threads "
                        "where archived = 0 and {} and title is not null "
                        "order by updated_at desc limit 1000",
                        listable));
        for (const auto& row : statement.query()) {
            if (threads.size() == most) break;
            const auto columns =
                row.read_if_fits<std::string, std::string, std::string, std::int64_t>();
            if (!columns) continue;
            const auto& [id, title, cwd, updated_at] = *columns;
            if (text::trim(id).empty() || text::trim(title).empty()) continue;
            const auto project = project_for_cwd(cwd, projects);
            if (!project) continue;
            const auto status = threads.size() < most_looked_at
                                    ? thread_status_of(text_or_empty(row, 4), now, id)
                                    : CodexThreadStatus::idle;
            threads.push_back({id, *project, title_of(title), updated_at, status});
        }
    } catch (const sqlite::Error&) {
        // Return the threads that were read before the error.
    }
    return threads;
}

std::vector<RunningCodexThread> running_codex_threads(const Path& state_db) {
    std::vector<RunningCodexThread> threads;
    const auto database = open_readonly(state_db);
    if (!database) return threads;
    const auto now = times::now_ms();
    using Text = std::optional<std::string>;
    try {
        for (const auto& row : database->query(
                 fmt::format("select id, {}, rollout_path from threads where archived = 0 and {} "
                             "order by recency_at_ms desc, updated_at_ms desc limit 20",
                             shown_title, listable_thread_predicate(*database)))) {
            const auto columns = row.read_if_fits<std::string, Text, Text>();
            if (!columns) continue;
            const auto& [id, title, rollout] = *columns;
            if (!rollout || thread_status_of(*rollout, now, id) != CodexThreadStatus::running) {
                continue;
            }
            threads.push_back({id, title.value_or("")});
        }
    } catch (const sqlite::Error&) {
        // Return the threads that were read before the error.
    }
    return threads;
}

CodexThreadFactsFound codex_thread_facts(const Path& state_db,
                                         const std::vector<std::string>& ids) {
    CodexThreadFactsFound found;
    found.complete = ids.empty();
    const auto database = ids.empty() ? std::nullopt : open_readonly(state_db);
    if (!database) return found;
    try {
        const auto statement = prepare_either(
            *database,
            fmt::format("select id, {}, case when archived = 0 then null else "
                        "coalesce(nullif(archived_at, 0) * 1000, nullif(updated_at_ms, 0), "
                        "updated_at * 1000) end from threads "
                        "where id in (select value from json_each(?1))",
                        shown_title),
            "select id, title, case when archived = 0 then null else "
            "coalesce(nullif(archived_at, 0) * 1000, updated_at * 1000) end from threads "
            "where id in (select value from json_each(?1))");
        for (const auto& row : statement.query({json::to_text(ids)})) {
            const auto columns = row.read_if_fits<std::string, std::optional<std::string>,
                                                  std::optional<std::int64_t>>();
            if (!columns) continue;
            const auto& [id, title, archived_at] = *columns;
            const bool is_archived = archived_at.value_or(0) > 0;
            found.by_id[id] = {title_of(title), is_archived ? archived_at : std::nullopt};
        }
        found.complete = true;
    } catch (const sqlite::Error&) {
        // The database can't be read, so `complete` stays false.
    }
    return found;
}

}  // namespace desktop_lib::commands::zelvo_codex
