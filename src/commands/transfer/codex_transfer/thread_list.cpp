#include "commands/transfer/codex_transfer/thread_list.h"

#include <unordered_set>

#include "base/files.h"
#include "base/paths.h"
#include "base/text.h"
#include "commands/codex/rollout/rollout_file.h"
#include "commands/transfer/codex_transfer/friendly.h"
#include "commands/transfer/codex_transfer/threads.h"
#include "commands/zelvo/zelvo_codex/threads.h"

namespace desktop_lib::commands::codex_transfer {

namespace {

constexpr std::size_t most_threads = 200;

struct SidebarProject {
    std::string name;
    std::vector<std::string> roots;
    std::int64_t order = 0;
};

// The projects and threads in the sidebar of Codex's desktop app.
class CodexSidebarIndex {
 public:
    explicit CodexSidebarIndex(const json::Value& state);
    // For a user who has never used the app. Contains all threads that `codex resume` lists,
    // without projects.
    explicit CodexSidebarIndex(const sqlite::Database& database);

    bool contains(const std::string& thread_id) const {
        return projects_of_threads_.contains(thread_id) || projectless_.contains(thread_id);
    }
    // Sets the thread's group in the list of threads to send: a project or a working folder.
    void group(TransferThread& thread, const std::string& cwd,
               const std::optional<std::string>& home) const;

 private:
    void read_projects(const json::Object& projects);
    void order_projects(const json::Value& order);

    std::map<std::string, SidebarProject> projects_;
    std::unordered_map<std::string, std::string> projects_of_threads_;
    std::unordered_set<std::string> projectless_;
};

CodexSidebarIndex::CodexSidebarIndex(const json::Value& state) {
    const auto object_in = [&](std::string_view key) -> const json::Object& {
        const auto* object = state[key].object();
        if (!object) throw Failure(fmt::format("missing {}", key));
        return *object;
    };
    read_projects(object_in("local-projects"));
    order_projects(state["project-order"]);
    for (const auto& [thread_id, assignment] : object_in("thread-project-assignments")) {
        const auto* id = assignment["projectId"].string();
        if (assignment["projectKind"] == "local" && id && projects_.contains(*id)) {
            projects_of_threads_[thread_id] = *id;
        }
    }
    for (auto& id : json::strings_in(state["projectless-thread-ids"]))
        projectless_.insert(std::move(id));
}

CodexSidebarIndex::CodexSidebarIndex(const sqlite::Database& database) {
    const auto listable = zelvo_codex::listable_thread_predicate(database);
    for (const auto& row :
         database.query(fmt::format("SELECT id FROM threads WHERE {}", listable))) {
        projectless_.insert(row.get<std::string>(0));
    }
}

void CodexSidebarIndex::read_projects(const json::Object& projects) {
    for (const auto& [id, value] : projects) {
        SidebarProject project;
        if (const auto* name = value["name"].string()) project.name = text::trim(*name);
        for (auto& root : json::strings_in(value["rootPaths"])) {
            root.resize(root.find_last_not_of("/\\") + 1);
            if (!root.empty()) project.roots.push_back(std::move(root));
        }
        if (!project.name.empty() && !project.roots.empty()) projects_[id] = std::move(project);
    }
}

// Sets the positions of the projects. Those that are missing in the user's order come last.
void CodexSidebarIndex::order_projects(const json::Value& order) {
    std::int64_t position = 0;
    std::set<std::string> ordered;
    for (const auto& id : json::strings_in(order)) {
        const auto project = projects_.find(id);
        if (project == projects_.end()) continue;
        project->second.order = position++;
        ordered.insert(id);
    }
    for (auto& [id, project] : projects_) {
        if (!ordered.contains(id)) project.order = position++;
    }
}

void CodexSidebarIndex::group(TransferThread& thread, const std::string& cwd,
                              const std::optional<std::string>& home) const {
    if (const auto assigned = projects_of_threads_.find(thread.id);
        assigned != projects_of_threads_.end()) {
        const auto& project = projects_.at(assigned->second);
        // Choose the innermost of the project's folders that contains the thread's working folder.
        const std::string* group = nullptr;
        for (const auto& root : project.roots) {
            const bool holds =
                cwd == root || cwd.starts_with(root + '/') || cwd.starts_with(root + '\\');
            if (holds && (!group || root.size() >= group->size())) group = &root;
        }
        thread.group_cwd = group ? *group : project.roots[0];
        thread.group_kind = GroupKind::project;
        thread.project_name = project.name;
        thread.project_order = project.order;
    } else if (!text::trim(cwd).empty()) {
        const auto group = codex_cleanup::classify_cwd(cwd, {}, home);
        thread.group_cwd = group.key;
        thread.group_kind = group.kind;
    }
    if (thread.group_cwd && thread.group_kind != GroupKind::temporary) {
        thread.group_display_cwd = codex_cleanup::display_path(*thread.group_cwd, home);
    }
}

CodexSidebarIndex read_sidebar(const Path& codex_home, const sqlite::Database& database) {
    constexpr auto message = "暂时无法读取本机聊天列表,请重新打开当前工具后再试。";
    const auto text = friendly("read_sidebar_index", message, [&] {
        return files::read_if_exists(codex_home / ".codex-global-state.json");
    });
    if (!text) {
        return friendly("list_threads", message, [&] { return CodexSidebarIndex(database); });
    }
    const auto state = friendly("parse_sidebar_index", message, [&] { return json::parse(*text); });
    return friendly("parse_sidebar_index_shape", message, [&] { return CodexSidebarIndex(state); });
}

// Returns whether Codex has started the thread itself, to do a part of another thread's work.
bool is_subagent(const std::string& source) {
    const auto value = json::try_parse(source);
    return value && value->object() && value->object()->find("subagent");
}

// Returns nothing if the thread can't be sent.
std::optional<TransferThread> read_thread(const sqlite::Row& row, const CodexSidebarIndex& sidebar,
                                          const std::optional<std::string>& home) {
    const auto columns =
        row.read_if_fits<std::string, std::string, std::string, std::string, std::int64_t,
                         std::string, std::string, std::string, std::string, std::int64_t>();
    if (!columns) return {};
    const auto& [id, rollout_path, title, preview, updated_at, version, history_mode, source, cwd,
                 recency] = *columns;
    if (!sidebar.contains(id) || is_subagent(source)) return {};

    TransferThread thread{.id = id,
                          .title = title,
                          .preview = preview,
                          .updated_at = updated_at,
                          .recency_at = recency,
                          .codex_version = version,
                          .history_mode = history_mode};
    std::error_code unreadable;
    const auto size =
        std::filesystem::file_size(codex_rollout::stored_rollout(rollout_path), unreadable);
    if (!unreadable) thread.bytes = size;
    sidebar.group(thread, cwd, home);
    return thread;
}

}  // namespace

std::vector<TransferThread> list_codex_transfer_threads() {
    const auto codex_home = codex::codex_dir();
    // If this file is missing, Codex has never been used here.
    if (!files::info(codex::state_db_path(codex_home))) return {};
    const auto database = open_state_db(codex_home);
    const auto sidebar = read_sidebar(codex_home, database);
    const auto home_folder = paths::home_folder();
    const auto home = home_folder ? std::optional(paths::text_of(*home_folder)) : std::nullopt;

    const auto statement =
        friendly("prepare_thread_list", "暂时无法读取本机聊天记录,请稍后重试。", [&] {
            return database.prepare(
                "SELECT id, rollout_path, COALESCE(NULLIF(name,''), NULLIF(title,''), "
                "NULLIF(preview,''), '新对话'), COALESCE(preview,''), "
                "COALESCE(updated_at_ms, updated_at * 1000), COALESCE(cli_version,''), "
                "COALESCE(history_mode,'legacy'), COALESCE(source,''), COALESCE(cwd,''), "
                "COALESCE(NULLIF(recency_at_ms, 0), updated_at_ms, updated_at * 1000) AS recency "
                "FROM threads WHERE archived = 0 AND preview <> '' ORDER BY recency DESC, id DESC");
        });
    std::vector<TransferThread> threads;
    try {
        for (const auto& row : statement.query()) {
            if (auto thread = read_thread(row, sidebar, home))
                threads.push_back(std::move(*thread));
            if (threads.size() == most_threads) break;
        }
    } catch (const sqlite::Error&) {
        // Return the threads that were read so far: Codex keeps its database locked.
    }
    return threads;
}

}  // namespace desktop_lib::commands::codex_transfer
