/*
 * Builds the list of archived Codex threads and decides whether the installed Codex may delete
 * them. scan_impl drives everything: it merges the rollout files in the archive folder into one
 * item per thread, adds titles and memory states from Codex's SQLite databases, groups the items
 * by working folder, and then checks the program and its version. A database that can't be read
 * only costs titles or memory states, while an unreadable archive folder ends up as a notice that
 * blocks deletion. Nothing is kept between calls, so delete_impl scans again before it deletes.
 */
#include "commands/sessions/codex_cleanup/archives.h"

#include <ranges>

#include "base/files.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "commands/codex/app/codex_app.h"
#include "commands/codex/home.h"
#include "commands/codex/rollout/conversation.h"
#include "commands/codex/rollout/rollout_file.h"
#include "commands/codex/tool/dev_tools.h"
#include "commands/codex/tool/program.h"

namespace desktop_lib::commands::codex_cleanup {

using namespace std::chrono_literals;
using codex::Path;

namespace {

// Used both for the check in is_recent_enough and for the text "0.147.0" in the notice. The check
// relies on least_major being 0.
constexpr std::uint32_t least_major = 0, least_minor = 147;
constexpr auto busy_limit = 1500ms;

std::optional<std::string> home_text() {
    const auto home = paths::home_folder();
    return home ? std::optional(paths::text_of(*home)) : std::nullopt;
}

// ---- Codex's databases

using Titles = std::map<std::string, std::string>;

// Titles that are only blanks are left out, so that the item has no title at all. After an error,
// the titles read so far are still returned.
Titles read_titles(const Path& codex_home) {
    Titles titles;
    try {
        const auto database =
            sqlite::Database::open_read_only(codex::state_db_path(codex_home), busy_limit);
        for (const auto& row : database.query(
                 "select id, title from threads where archived = 1 and title is not null")) {
            const auto columns = row.read_if_fits<std::string, std::string>();
            if (!columns) continue;
            const auto& [id, title] = *columns;
            if (!text::trim(title).empty()) titles[id] = title;
        }
    } catch (const sqlite::Error&) {
        // Ignore the error: the list is useful without titles, too.
    }
    return titles;
}

// The threads from which Codex has extracted memories, and whether it has merged these into its
// long-term memory.
using Memories = std::map<std::string, bool>;

// Returns nothing if the database can't be read.
std::optional<Memories> read_memories_in(const Path& path) {
    // The map is declared inside the block, so an error halfway discards it. A partial map would
    // make threads look as if no memories had been extracted from them.
    try {
        Memories memories;
        const auto database = sqlite::Database::open_read_only(path, busy_limit);
        for (const auto& row :
             database.query("select thread_id, selected_for_phase2 from stage1_outputs")) {
            const auto columns = row.read_if_fits<std::string, std::int64_t>();
            if (columns) memories[std::get<0>(*columns)] = std::get<1>(*columns) != 0;
        }
        return memories;
    } catch (const sqlite::Error&) {
        return {};
    }
}

// Reads the newest database that contains memories. Codex keeps older ones, and creates some that
// stay empty.
std::optional<Memories> read_memories(const Path& codex_home) {
    // Sorted by descending modification time, so the loop below can stop at the first database
    // that has rows.
    std::map<std::int64_t, Path, std::greater<>> newest_first;
    for (const auto& path : files::entries_or_none(codex_home)) {
        const auto name = path.filename().native();
        // The check of the ending also skips SQLite's side files, which end in "-wal" and "-shm".
        if (!name.starts_with("memories") || !name.ends_with(".sqlite")) continue;
        if (const auto info = files::info(path)) newest_first[info->modified_ns] = path;
    }
    // Remembers a database that is readable but empty. The result is then an empty map, which
    // means "not extracted" for each thread, instead of nothing, which means "unknown".
    std::optional<Memories> found;
    for (const auto& [modified_ns, path] : newest_first) {
        auto memories = read_memories_in(path);
        if (memories && !memories->empty()) return memories;
        if (memories) found = std::move(memories);
    }
    return found;
}

// ---- Archived files

// Returns the thread's working folder, which is in the first record of its file.
std::optional<std::string> session_cwd(const Path& path) {
    const auto facts = codex_rollout::thread_facts(path);
    const auto cwd = text::trim(facts["cwd"].text());
    return cwd.empty() ? std::nullopt : std::optional<std::string>(cwd);
}

// Sets `readable` to false if the folder can't be listed, but never to true, so the caller has to
// initialize it.
std::vector<ArchiveItem> read_items(const Path& folder, const Path& codex_home, bool& readable) {
    std::vector<Path> entries;
    try {
        // A missing folder isn't an error: there are just no archived threads, and `readable`
        // stays unchanged.
        if (files::info(folder)) entries = files::entries(folder);
    } catch (const SystemFailure&) {
        readable = false;
    }

    const auto titles = read_titles(codex_home);
    const auto memories = read_memories(codex_home);
    std::map<std::string, ArchiveItem> items;
    for (const auto& path : entries) {
        const auto name = codex_rollout::name_of_rollout(path.filename().native());
        const auto info = name ? files::info(path, files::Links::refuse) : std::nullopt;
        if (!info || !info->is_file()) continue;
        // List all files of a thread as one item, because Codex deletes them together.
        auto& item = items[name->thread_id];
        item.bytes += info->size;
        // Times before 1970 become 0. For example, 1,700,000,000,123,456,789 ns become
        // 1,700,000,000,123 ms.
        const auto modified_ms = std::max<std::int64_t>(info->modified_ns / 1'000'000, 0);
        // The item shows the path and time of its newest file, but the size of all of them. The
        // check for an empty path lets the first file in even if its time is 0.
        if (item.path.empty() || modified_ms > item.last_active_ms) {
            item.path = paths::text_of(path);
            item.last_active_ms = modified_ms;
        }
    }
    // Leave out threads that also have files outside the archive. Codex was ended while it archived
    // them, and still uses them.
    for (const auto& other : codex_rollout::session_folders(codex_home)) {
        // Without this check, the archive's own files would remove their items from the list.
        if (other == folder) continue;
        for (const auto& path : files::entries_or_none(other)) {
            const auto name = codex_rollout::name_of_rollout(path.filename().native());
            if (name) items.erase(name->thread_id);
        }
    }

    std::vector<ArchiveItem> result;
    for (auto& [id, item] : items) {
        item.id = id;
        if (const auto title = titles.find(id); title != titles.end()) item.title = title->second;
        // If no database could be read, the items keep their default state, "unknown".
        if (memories) {
            const auto memory = memories->find(id);
            item.memory = memory == memories->end() ? MemoryState::not_extracted
                          : memory->second          ? MemoryState::merged
                                                    : MemoryState::pending;
        }
        result.push_back(std::move(item));
    }
    return result;
}

// ---- Groups

ProjectGroup new_group(const std::optional<Group>& group, const std::optional<std::string>& home) {
    // Threads whose working folder isn't known share a group with default values: no folder, kind
    // "unknown", not existing.
    if (!group) return {};
    // A temporary group counts as existing without a look at the disk, and gets no folder to
    // display.
    ProjectGroup result{
        .cwd = group->key,
        .kind = group->kind,
        .project_name = group->project_name,
        .exists = group->kind == GroupKind::temporary || files::is_folder(group->key)};
    if (group->kind != GroupKind::temporary) result.display_cwd = display_path(group->key, home);
    return result;
}

std::vector<ProjectGroup> grouped(std::vector<ArchiveItem> items, const Path& codex_home) {
    const auto projects = read_projects_from(codex_home / ".codex-global-state.json");
    const auto home = home_text();
    std::map<std::optional<std::string>, ProjectGroup> groups;
    for (auto& item : items) {
        const auto cwd = session_cwd(item.path);
        const auto place = cwd ? std::optional(classify_cwd(*cwd, projects, home)) : std::nullopt;
        const auto key = place ? std::optional(place->key) : std::nullopt;
        // The first thread with a key creates the group, and later ones join it. Threads without a
        // working folder share the empty key.
        auto& group = groups.try_emplace(key, new_group(place, home)).first->second;
        group.total_bytes += item.bytes;
        group.sessions.push_back(std::move(item));
    }

    std::vector<ProjectGroup> result;
    for (auto& [key, group] : groups) {
        // Swapping a and b in the first field sorts sizes in descending order, while equal sizes
        // are ordered by ascending id. So 50 bytes come before 10.
        std::ranges::sort(group.sessions, [](const ArchiveItem& a, const ArchiveItem& b) {
            return std::tie(b.bytes, a.id) < std::tie(a.bytes, b.id);
        });
        result.push_back(std::move(group));
    }
    std::ranges::sort(result, [](const ProjectGroup& a, const ProjectGroup& b) {
        return std::tie(b.total_bytes, a.cwd) < std::tie(a.total_bytes, b.cwd);
    });
    return result;
}

// ---- The installed Codex

std::optional<Path> codex_program() {
    // The program inside the desktop app takes precedence over a separately installed command-line
    // tool.
    if (auto inside = codex_app::executable()) return inside;
    return dev_tools::codex_cli_path().transform(codex::startable);
}

// Returns what `codex --version` prints, or nothing if the program doesn't run.
std::optional<std::string> version_of(const Path& program) {
    try {
        const auto result = process::run({program, {"--version"}}, codex::time_to_answer);
        const auto text = text::to_valid_utf8(result.output);
        const auto version = text::trim(text);
        if (result.exit.succeeded() && !version.empty()) return std::string(version);
    } catch (const SystemFailure&) {
        // Treat a program that can't be started like one that fails.
    }
    return {};
}

// Returns the first problem found, or nothing if threads can be deleted. The order matters:
// without a version, `version_ok` is false too, so the missing version must be checked before the
// outdated one.
std::optional<std::string> problem_of(const EnvCheck& env) {
    if (!env.codex_bin) {
        return "未找到本机任务程序。请先安装 ChatGPT 或 Codex CLI,然后重新扫描。";
    }
    if (!env.codex_version) {
        return "无法确认当前工具版本,暂时无法清理。请将 ChatGPT 或 Codex CLI "
               "更新到最新版本后重试。";
    }
    if (!env.version_ok) {
        return fmt::format(
            "当前工具版本过低(需要 {} 或更高),暂时无法清理。请将 ChatGPT 或 Codex "
            "CLI 更新到最新版本。",
            env.min_version);
    }
    if (!env.archive_readable) {
        return "无法读取当前工具的归档目录,暂时无法清理。请确认该目录的访问权限后重新扫描。";
    }
    return {};
}

}  // namespace

// Judges the first word that starts with a whole number and contains a dot. In "codex 7 build
// 0.147", "7" is skipped because it has no dot, and 0.147 decides.
bool is_recent_enough(const std::string& version) {
    const auto words = text::with_single_blanks(version);
    for (const auto part : std::views::split(words, ' ')) {
        std::string_view word(part.begin(), part.end());
        const auto first = word.substr(0, word.find_first_of("-."));
        const bool is_number =
            !first.empty() && first.find_first_not_of("0123456789") == first.npos;
        if (!is_number || !word.contains('.')) continue;

        // Read "0.150.0-alpha.2" as 0.150.
        word = word.substr(0, word.find('-'));
        std::array<std::uint32_t, 2> numbers{};
        // Only the first two numbers count. If one is missing, too large or mixed with letters, as
        // in "0.x.1", the answer is no, and later words aren't tried.
        for (auto& number : numbers) {
            const auto piece = word.substr(0, word.find('.'));
            const auto read = std::from_chars(piece.begin(), piece.end(), number);
            if (read.ec != std::errc() || read.ptr != piece.end()) return false;
            // Removes the number and its dot. The last number has no dot after it, so the length
            // is limited to what is left: for "147", 3 instead of 4.
            word.remove_prefix(std::min(piece.size() + 1, word.size()));
        }
        // 1.0 passes because 1 > 0, and 0.146 fails because 146 < 147. The major number can't be
        // below least_major while that is 0, so it needs no check of its own.
        return numbers[0] > least_major || numbers[1] >= least_minor;
    }
    return false;
}

ArchiveScan scan_impl() {
    const auto codex_home = codex::codex_dir();
    const auto folder = codex_home / "archived_sessions";
    ArchiveScan scan{.env = {.min_version = fmt::format("{}.{}.0", least_major, least_minor),
                             .archive_dir = paths::text_of(folder)}};
    // This must run before problem_of, because read_items stores in `env` whether the archive is
    // readable.
    scan.projects = grouped(read_items(folder, codex_home, scan.env.archive_readable), codex_home);
    for (const auto& group : scan.projects) {
        scan.total_bytes += group.total_bytes;
        scan.total_count += group.sessions.size();
    }

    auto& env = scan.env;
    if (const auto program = codex_program()) {
        env.codex_bin = paths::text_of(*program);
        // On macOS, the programs of an app are inside its bundle, below "Contents".
        env.codex_bundled = env.codex_bin->contains(".app/Contents/");
        env.codex_version = version_of(*program);
        env.version_ok = env.codex_version && is_recent_enough(*env.codex_version);
    }
    // Comes last, because it judges the fields filled in above. `ready` therefore implies that
    // `codex_bin` is set, which delete_impl relies on when it runs the program.
    env.notice = problem_of(env);
    env.ready = !env.notice;
    return scan;
}

}  // namespace desktop_lib::commands::codex_cleanup
