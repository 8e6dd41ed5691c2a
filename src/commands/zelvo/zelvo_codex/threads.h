#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/records.h"
#include "base/sqlite.h"

// Reads the threads that Codex keeps on this computer from its database, rollout files and lock
// files. Never throws: what can't be read counts as missing. Everything here blocks, and can be
// called in parallel.
namespace desktop_lib::commands::zelvo_codex {

using Path = std::filesystem::path;

// A project that phones may use.
struct CodexProjectInput {
    std::string id;
    std::string path;  // its folder

    static constexpr auto fields = std::tuple{
        json::required("id", &CodexProjectInput::id),
        json::required("path", &CodexProjectInput::path),
    };
};
using Projects = std::vector<CodexProjectInput>;

// Returns the id of the project that contains this folder. If several projects contain it, returns
// the innermost one.
std::optional<std::string> project_for_cwd(const std::string& cwd, const Projects& projects);

// ---- One thread

struct CodexThreadScope {
    std::string project_id;
    std::string rollout_path;
    std::string title;  // may be empty
    std::string cwd;
    std::int64_t updated_at_ms = 0;
};
// Returns the thread if the user has started it in one of these projects, otherwise nothing. Also
// finds archived threads.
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
    writable,           // No other program has the thread open.
    local_running,      // Another program has it open, and Codex is working in it.
    local_writer_idle,  // Another program has it open and waits for the user.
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

// Returns an SQL condition for Codex's table of threads. The condition selects threads that the
// user has started, not those of Codex itself or of a script. It uses only columns that this
// database has, because older versions of Codex lack some. Unlike the other functions here, this
// one throws a sqlite::Error if the database can't be read.
std::string listable_thread_predicate(const sqlite::Database& database);

struct CodexThreadSummary {
    std::string codex_thread_id;
    std::string project_id;
    std::string title;
    std::int64_t updated_at = 0;  // Milliseconds since 1970.
    CodexThreadStatus status = CodexThreadStatus::idle;

    static constexpr auto fields = std::tuple{
        json::required("codexThreadId", &CodexThreadSummary::codex_thread_id),
        json::required("projectId", &CodexThreadSummary::project_id),
        json::required("title", &CodexThreadSummary::title),
        json::required("updatedAt", &CodexThreadSummary::updated_at),
        json::required("status", &CodexThreadSummary::status),
    };
};
// Returns the 200 newest threads in the projects, without archived and untitled ones. Only the
// first 20 can have the status "running", because checking takes time.
std::vector<CodexThreadSummary> list_codex_threads(const Path& state_db, const Projects& projects);

struct RunningCodexThread {
    std::string codex_thread_id;
    std::string title;  // may be empty

    static constexpr auto fields = std::tuple{
        json::required("codexThreadId", &RunningCodexThread::codex_thread_id),
        json::required("title", &RunningCodexThread::title),
    };
};
// Returns those of the 20 newest threads in which Codex is working now.
std::vector<RunningCodexThread> running_codex_threads(const Path& state_db);

struct CodexThreadFacts {
    std::string title;  // may be empty
    std::optional<std::int64_t> archived_at_ms;
};
struct CodexThreadFactsFound {
    std::map<std::string, CodexThreadFacts> by_id;
    // Whether the whole database could be read. If not, a missing thread may still exist.
    bool complete = false;
};
CodexThreadFactsFound codex_thread_facts(const Path& state_db, const std::vector<std::string>& ids);

}  // namespace desktop_lib::commands::zelvo_codex
