#include "commands/pet/desktop_pet/tasks.h"

#include "base/files.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "commands/codex/app/codex_app.h"
#include "commands/codex/home.h"
#include "commands/codex/rollout/lifecycle.h"
#include "commands/codex/tool/terminals.h"
#include "commands/pet/desktop_pet/desktop_pet.h"
#include "commands/pet/desktop_pet/task_panel.h"
#include "commands/sessions/codex_cleanup/working_folders.h"

namespace desktop_lib::commands::desktop_pet {

using codex_cleanup::ProjectRoot;
using codex_rollout::hash_thread_id;
using std::filesystem::path;
using namespace std::chrono_literals;

namespace {

constexpr Event<std::string> dismissed_event{"korvel://pet-task-dismissed"};

struct DesktopPetThreadTitle {
    std::string thread_hash;
    std::string title;
    std::string project_name;
    std::int64_t updated_at_ms = 0;

    static constexpr auto fields = std::tuple{
        json::required("threadHash", &DesktopPetThreadTitle::thread_hash),
        json::required("title", &DesktopPetThreadTitle::title),
        json::required("projectName", &DesktopPetThreadTitle::project_name),
        json::required("updatedAtMs", &DesktopPetThreadTitle::updated_at_ms),
    };
};

std::string project_name_for_cwd(const std::string& cwd, const std::vector<ProjectRoot>& projects) {
    const ProjectRoot* nearest = nullptr;
    std::size_t depth = 0;
    for (const auto& project : projects) {
        const auto parts = paths::components(project.root).size();
        if (parts < depth || !paths::is_inside(cwd, project.root)) continue;
        nearest = &project;
        depth = parts;
    }
    if (nearest) return nearest->name;
    if (cwd.contains("/Documents/Codex/")) return "临时对话";
    const auto name = paths::name_of(cwd).value_or("");
    const auto trimmed = text::is_valid_utf8(name) ? text::trim(name) : "";
    return trimmed.empty() ? other_tasks : std::string(trimmed);
}

// Opens Codex's database, but only for reading. Returns nothing if the path contains "?" or "#",
// which have a special meaning for SQLite.
std::optional<sqlite::Database> open(const path& database) {
    if (!text::is_valid_utf8(database.native()) ||
        database.native().find_first_of("?#") != std::string::npos) {
        return std::nullopt;
    }
    return sqlite::Database::open_read_only(database, 1500ms);
}

struct Statements {
    std::string_view current, older;  // Earlier versions of Codex keep fewer columns.
};
constexpr Statements one_thread = {
    "select id, coalesce(nullif(trim(name), ''), nullif(trim(title), ''), nullif(trim(preview), "
    "'')), cwd, coalesce(nullif(updated_at_ms, 0), updated_at * 1000) from threads where id = ?1 "
    "and coalesce(nullif(trim(name), ''), nullif(trim(title), ''), nullif(trim(preview), '')) is "
    "not null limit 1",
    "select id, title, cwd, updated_at * 1000 from threads where id = ?1 and title is not null "
    "limit 1",
};
constexpr Statements recent_threads = {
    "select id, coalesce(nullif(trim(name), ''), nullif(trim(title), ''), nullif(trim(preview), "
    "'')), cwd, coalesce(nullif(updated_at_ms, 0), updated_at * 1000) from threads where archived "
    "= 0 and coalesce(nullif(trim(name), ''), nullif(trim(title), ''), nullif(trim(preview), '')) "
    "is not null order by recency_at_ms desc, updated_at_ms desc limit 50",
    "select id, title, cwd, updated_at * 1000 from threads where archived = 0 and title is not "
    "null order by updated_at desc limit 50",
};

sqlite::Statement prepare(const sqlite::Database& database, const Statements& statements) {
    try {
        return database.prepare(statements.current);
    } catch (const sqlite::Error&) {
        return database.prepare(statements.older);
    }
}

void read_titles(const path& file, const std::vector<ProjectRoot>& projects,
                 const std::optional<std::string>& thread_id,
                 std::vector<DesktopPetThreadTitle>& titles) {
    const auto database = files::is_file(file) ? open(file) : std::nullopt;
    if (!database) return;
    const bool is_one = thread_id && !thread_id->empty() && thread_id->size() <= 128;
    const auto statement = prepare(*database, is_one ? one_thread : recent_threads);
    for (const auto& row : is_one ? statement.query({*thread_id}) : statement.query()) {
        const auto fields = row.read_if_fits<std::string, std::string, std::string, std::int64_t>();
        if (!fields) continue;
        const auto& [id, title, cwd, updated_at_ms] = *fields;
        if (text::trim(title).empty()) continue;
        titles.push_back(
            {hash_thread_id(id), title, project_name_for_cwd(cwd, projects), updated_at_ms});
    }
}

// Returns the titles of Codex's threads. Leaves out titles that can't be read, because the pet's
// page shows a general title for such tasks.
std::vector<DesktopPetThreadTitle> task_titles(const std::optional<std::string>& thread_id) {
    std::vector<DesktopPetThreadTitle> titles;
    try {
        const auto home = codex::codex_dir();
        const auto projects = codex_cleanup::read_projects_from(home / ".codex-global-state.json");
        read_titles(codex::state_db_path(home), projects, thread_id, titles);
    } catch (const Failure&) {
        // Return the titles that were read before the failure.
    }
    return titles;
}

std::string_view step_of(const sqlite::Error& error) {
    using enum sqlite::Error::Step;
    switch (error.step) {
        case open:
            return "open Codex state database";
        case prepare:
            return "prepare Codex thread lookup";
        case start:
            return "query Codex threads";
        case read:
            return "read Codex thread id";
    }
}

struct Thread {
    std::string id;
    std::string folder;  // The folder may not exist any more.
};

Thread find_thread(const path& file, const std::string& hash) {
    const auto database = open(file);
    if (!database) throw Failure("invalid Codex state database path");
    std::optional<Thread> found;
    for (const auto& row : database->query("select id, cwd from threads")) {
        auto id = row.get<std::string>(0);
        if (hash_thread_id(id) != hash) continue;
        if (found) throw Failure("ambiguous Codex thread hash");
        found = {std::move(id), row.get<std::optional<std::string>>(1).value_or("")};
    }
    if (!found) throw Failure("Codex thread not found");
    return *found;
}

Thread resolve_thread_from_hash(const path& file, const std::string& hash) {
    if (!valid_thread_hash(hash)) throw Failure("invalid thread hash");
    try {
        return find_thread(file, hash);
    } catch (const sqlite::Error& error) {
        throw Failure(fmt::format("{}: {}", step_of(error), error.message()));
    }
}

// Opens the thread in ChatGPT's desktop app, or in a terminal if that fails.
void show(App& app, const Thread& thread, const std::optional<std::string>& terminal) {
    try {
        codex_app::open_codex_thread(thread.id);
    } catch (const Failure&) {
        const auto folder = files::is_folder(thread.folder)
                                ? thread.folder
                                : paths::home_folder().value_or("/").native();
        codex_cli::resume_codex(app, terminal.value_or(""), thread.id, folder);
    }
}

void open_task(App& app, const std::string& hash, const std::optional<std::string>& key,
               const std::optional<std::string>& terminal) {
    try {
        const auto database = codex::state_db_path(codex::codex_dir());
        show(app, resolve_thread_from_hash(database, hash), terminal);
    } catch (const Failure& failure) {
        log_line("[desktop_pet] open Codex thread from pet panel: {}", failure.message());
        throw Failure("无法打开对应的本机会话，请稍后重试。");
    }
    if (!key) return;
    app.on_window_thread([&] {
        if (!dismiss_completed_panel_task(*key)) return;
        app.emit(dismissed_event, *key, overlay_label);
        try {
            apply_task_panel(app);
        } catch (const Failure& failure) {
            log_line("[desktop_pet] refresh task panel after opening completed task: {}",
                     failure.message());
        }
    });
}

}  // namespace

bool valid_thread_hash(std::string_view text) {
    const auto is_digit = [](unsigned char c) { return std::isxdigit(c) != 0; };
    return text.size() == 8 && std::ranges::all_of(text, is_digit);
}

void add_task_commands(Commands& commands) {
    commands.in_background("desktop_pet_task_titles", task_titles, "threadId");
    commands.in_background("open_desktop_pet_task", open_task, "threadHash", "taskKey", "terminal");
    commands.event(dismissed_event);
}

}  // namespace desktop_lib::commands::desktop_pet
