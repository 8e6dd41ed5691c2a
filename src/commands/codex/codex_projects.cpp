#include "commands/codex/codex_projects.h"

#include "base/json/json_file.h"
#include "base/sqlite.h"

namespace desktop_lib::commands::codex_projects {

namespace {

// How long to wait while Codex is writing to its database.
constexpr std::chrono::seconds busy_limit{5};

std::optional<sqlite::Database> open_readonly(const codex::Path& path) {
    try {
        return sqlite::Database::open_read_only(path, busy_limit);
    } catch (const sqlite::Error&) {
        return {};
    }
}

using TwoTexts = std::tuple<std::string, std::string>;

// Reads rows that consist of two texts, and leaves out all others. If reading fails, returns the
// rows before the error, or nothing if the table doesn't exist.
std::vector<TwoTexts> read_pairs(const sqlite::Database& database, std::string_view sql) {
    std::vector<TwoTexts> pairs;
    try {
        for (const auto& row : database.query(sql)) {
            if (auto pair = row.read_if_fits<std::string, std::string>()) {
                pairs.push_back(std::move(*pair));
            }
        }
    } catch (const sqlite::Error&) {
        // Ignore the error: the database may belong to another version of Codex, or Codex may keep
        // it locked.
    }
    return pairs;
}

std::vector<CodexProject> read_projects(const sqlite::Database& database) {
    std::map<std::string, std::vector<std::string>> roots;
    for (auto& [id, path] : read_pairs(
             database,
             "SELECT project_id, path FROM project_roots ORDER BY project_id, position ASC")) {
        roots[id].push_back(std::move(path));
    }
    std::vector<CodexProject> projects;
    for (auto& [id, name] :
         read_pairs(database, "SELECT id, name FROM projects ORDER BY position ASC, id ASC")) {
        projects.push_back({id, std::move(name), roots[id]});
    }
    return projects;
}

std::optional<std::string> project_id_in_database(const sqlite::Database& database,
                                                  const std::string& thread_id) {
    try {
        return database
            .first<std::optional<std::string>>(
                "SELECT project_id FROM threads WHERE id = ?1 LIMIT 1", {thread_id})
            .value_or(std::nullopt);
    } catch (const sqlite::Error&) {
        return {};
    }
}

// Returns the current id of an older thread's project. For such threads, Codex's desktop app has
// stored only the project's old id. It also has tables that lead from old ids to current ones, one
// table for each host. If several tables contain the old id, this function uses the last one.
std::optional<std::string> project_id_in_app_state(const codex::Path& codex_home,
                                                   const std::string& thread_id) {
    const auto state =
        json::try_parse_file(codex_home / ".codex-global-state.json").value_or(nullptr);
    const auto& assignment = state["thread-project-assignments"][thread_id];
    const auto* kind = assignment["projectKind"].string();
    const auto* old_id = assignment["projectId"].string();
    const auto* hosts = state["app-server-project-id-by-legacy-project-id-by-host"].object();
    if (!kind || *kind != "local" || !old_id || !hosts) return {};

    std::optional<std::string> id;
    for (const auto* host : hosts->sorted()) {
        if (const auto* mapped = host->value[*old_id].string()) id = *mapped;
    }
    return id;
}

}  // namespace

std::vector<CodexProject> list_codex_projects(const codex::Path& codex_home) {
    const auto database = open_readonly(codex::state_db_path(codex_home));
    return database ? read_projects(*database) : std::vector<CodexProject>();
}

std::optional<CodexProject> project_of_thread(const codex::Path& codex_home,
                                              const std::string& thread_id) {
    const auto database = open_readonly(codex::state_db_path(codex_home));
    if (!database) return {};
    const auto projects = read_projects(*database);
    if (projects.empty()) return {};

    auto id = project_id_in_database(*database, thread_id);
    if (!id) id = project_id_in_app_state(codex_home, thread_id);
    const auto project = std::ranges::find(projects, id, &CodexProject::id);
    return project == projects.end() ? std::nullopt : std::optional(*project);
}

}  // namespace desktop_lib::commands::codex_projects
