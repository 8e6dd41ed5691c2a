/*
 * Sorts working folders into groups and makes paths short enough to show. The projects come from a
 * JSON state file as a flat list with one entry per root folder. The classifier then tests a
 * thread's folder against that list, next against the day folders below the home folder, and
 * finally lets the folder stand for itself. The functions share no state, so the caller passes the
 * list and the home folder to every classification.
 */
#include "commands/sessions/codex_cleanup/working_folders.h"

#include "base/json/json_file.h"
#include "base/text.h"

namespace desktop_lib::commands::codex_cleanup {

namespace {

// Codex names its folders for work without a project after the day: "2026-03-07".
bool is_day(std::string_view name) {
    constexpr std::string_view form = "dddd-dd-dd";
    return std::ranges::equal(name, form, [](char character, char expected) {
        return expected == '-' ? character == '-' : character >= '0' && character <= '9';
    });
}

bool is_in_day_folder(std::string_view cwd, const std::optional<std::string>& home) {
    if (!home) return false;
    const auto scratch = (std::filesystem::path(*home) / "Documents/Codex/").native();
    if (!cwd.starts_with(scratch)) return false;
    const auto below = cwd.substr(scratch.size());
    // Without a further slash, `find` returns npos and `substr` takes the rest. So both
    // ".../2026-03-07" and ".../2026-03-07/task" are tested as "2026-03-07".
    return is_day(below.substr(0, below.find('/')));
}

}  // namespace

std::vector<ProjectRoot> read_projects_from(const std::filesystem::path& global_state_file) {
    std::vector<ProjectRoot> roots;
    // A file that can't be parsed becomes a null value, which has no projects, so the result is an
    // empty list.
    const auto state = json::try_parse_file(global_state_file).value_or(nullptr);
    const auto* projects = state["local-projects"].object();
    if (!projects) return roots;

    for (const auto* project : projects->sorted()) {
        const auto* given_name = project->value["name"].string();
        const auto* paths = project->value["rootPaths"].array();
        const std::string name(given_name ? text::trim(*given_name) : "");
        if (name.empty() || !paths) continue;
        for (const auto& path : *paths) {
            if (!path.string()) continue;
            // Drops slashes at the end: "/u/a/proj/" has its last other character at 8, so 9
            // characters stay. For "//" or "" the search returns npos, and adding 1 wraps to 0,
            // which skips the path.
            const auto length = path.string()->find_last_not_of('/') + 1;
            if (length > 0) roots.push_back({path.string()->substr(0, length), name});
        }
    }
    return roots;
}

Group classify_cwd(const std::string& cwd, const std::vector<ProjectRoot>& projects,
                   const std::optional<std::string>& home) {
    const ProjectRoot* nearest = nullptr;
    for (const auto& project : projects) {
        // The added slash keeps "/u/a/project2" out of the root "/u/a/proj".
        const bool matches = cwd == project.root || cwd.starts_with(project.root + "/");
        // All matching roots are prefixes of the same folder, so the longest is the nearest. With
        // equal roots, the later project in the list wins.
        if (matches && (!nearest || project.root.size() >= nearest->root.size())) {
            nearest = &project;
        }
    }
    // Projects come first, so a day folder that is also a project's root stays with its project.
    if (nearest) return {nearest->root, GroupKind::project, nearest->name};
    if (is_in_day_folder(cwd, home)) return {"__codex_temporary__", GroupKind::temporary, {}};
    return {cwd, GroupKind::folder, {}};
}

std::string display_path(const std::string& path, const std::optional<std::string>& home) {
    if (!home || home->empty() || !path.starts_with(*home)) return path;
    return "~" + path.substr(home->size());
}

}  // namespace desktop_lib::commands::codex_cleanup
