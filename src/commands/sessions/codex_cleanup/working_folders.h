#pragma once

#include <filesystem>

#include "base/json/records.h"

// Groups threads by the folder in which they work, as the sidebar of Codex's desktop app does.
// Nothing here throws a Failure.
namespace desktop_lib::commands::codex_cleanup {

enum class GroupKind {
    project,    // A folder in a project of Codex's desktop app.
    temporary,  // A folder that Codex has made for one day. All such folders form one group.
    folder,     // Any other folder.
    unknown,    // The thread has no known folder. Only set by callers.
};
constexpr auto json_names(GroupKind) {
    return std::array{
        json::named("project", GroupKind::project), json::named("temporary", GroupKind::temporary),
        json::named("folder", GroupKind::folder), json::named("unknown", GroupKind::unknown)};
}

// One folder of a project. A project may have several.
struct ProjectRoot {
    std::string root, name;
};
// Reads ".codex-global-state.json" in Codex's home folder. Blocks.
std::vector<ProjectRoot> read_projects_from(const std::filesystem::path& global_state_file);

struct Group {
    std::string key;  // All threads of a group have the same key.
    GroupKind kind;
    std::optional<std::string> project_name;
};
Group classify_cwd(const std::string& cwd, const std::vector<ProjectRoot>& projects,
                   const std::optional<std::string>& home);

// Returns the path with "~" instead of the home folder.
std::string display_path(const std::string& path, const std::optional<std::string>& home);

}  // namespace desktop_lib::commands::codex_cleanup
