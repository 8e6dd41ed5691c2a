#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/records.h"
#include "base/sqlite.h"

// The threads that Codex keeps on this computer, as its state database, its rollout files and its
// lock files show them. Everything here only reads, and never fails: what can't be read is not
// there. Callable from any thread; all of it blocks.
namespace desktop_lib::commands::zelvo_codex {

using Path = std::filesystem::path;

// A project that the user has opened to phones.
struct CodexProjectInput {
    std::string id;
    std::string path;  // its folder

    static constexpr auto fields = std::tuple{
        json::required("id", &CodexProjectInput::id),
        json::required("path", &CodexProjectInput::path),
    };
};
using Projects = std::vector<CodexProjectInput>;

// The id of the project whose folder holds this one. Of several, the innermost counts.
std::optional<std::string> project_for_cwd(const std::string& cwd, const Projects& projects);

// ---- One thread

struct CodexThreadScope {
    std::string project_id;
    std::string rollout_path;
    std::string title;  // may be empty
    std::string cwd;
    std::int64_t updated_at_ms = 0;
};
// Nothing unless the thread is a conversation of the user's own in one of the projects. Archived
// ones count too.
std::optional<CodexThreadScope> codex_thread_scope(const Path& state_db, const Projects& projects,
                                                   const std::string& thread_id);

enum class CodexThreadStatus { running, idle };
constexpr auto json_names(CodexThreadStatus) {
    return std::array{json::named("running", CodexThreadStatus::running),
                      json::named("idle", CodexThreadStatus::idle)};
}
CodexThreadStatus thread_status_of(const std::string& rollout_path, std::int64_t now_ms,
                                   const std::string& thread_id);
bool codex_thread_running(const Path& state_db, const std::string& thread_id);

enum class CodexWriterState {
    writable,           // no other process holds the thread
    local_running,      // another one does and works in it
    local_writer_idle,  // another one does and waits for the user
    unknown,
};
constexpr auto json_names(CodexWriterState) {
    using enum CodexWriterState;
    return std::array{
        json::named("writable", writable), json::named("local_running", local_running),
        json::named("local_writer_idle", local_writer_idle), json::named("unknown", unknown)};
}
CodexWriterState codex_writer_state(const Path& codex_home, const Path& state_db,
                                    const std::string& thread_id);

// ---- Many threads

// The condition on a row of `threads` by which it is a conversation of the user's own, and not one
// that Codex or a script has begun. It follows the columns that this database has. Unlike the other
// functions here, it throws a sqlite::Error if the database can't be read.
std::string listable_thread_predicate(const sqlite::Database& database);

struct CodexThreadSummary {
    std::string codex_thread_id;
    std::string project_id;
    std::string title;
    std::int64_t updated_at = 0;  // ms
    CodexThreadStatus status = CodexThreadStatus::idle;

    static constexpr auto fields = std::tuple{
        json::required("codexThreadId", &CodexThreadSummary::codex_thread_id),
        json::required("projectId", &CodexThreadSummary::project_id),
        json::required("title", &CodexThreadSummary::title),
        json::required("updatedAt", &CodexThreadSummary::updated_at),
        json::required("status", &CodexThreadSummary::status),
    };
};
// The conversations of the projects that are neither archived nor without a title, the newest 200.
// Only the first 20 are looked at closely enough to be found running.
std::vector<CodexThreadSummary> list_codex_threads(const Path& state_db, const Projects& projects);

struct RunningCodexThread {
    std::string codex_thread_id;
    std::string title;  // may be empty

    static constexpr auto fields = std::tuple{
        json::required("codexThreadId", &RunningCodexThread::codex_thread_id),
        json::required("title", &RunningCodexThread::title),
    };
};
// Of the 20 newest threads, those in which Codex works now.
std::vector<RunningCodexThread> running_codex_threads(const Path& state_db);

struct CodexThreadFacts {
    std::string title;  // may be empty
    std::optional<std::int64_t> archived_at_ms;
};
struct CodexThreadFactsFound {
    std::map<std::string, CodexThreadFacts> by_id;
    // Otherwise a missing thread may only have been unreadable.
    bool complete = false;
};
CodexThreadFactsFound codex_thread_facts(const Path& state_db, const std::vector<std::string>& ids);

}  // namespace desktop_lib::commands::zelvo_codex
