#pragma once

#include <filesystem>

#include "base/json/records.h"

// Groups conversations by the folder that they work in, as the sidebar of Codex's desktop app does.
// Nothing here fails.
namespace desktop_lib::commands::codex_cleanup {

enum class GroupKind {
    project,    // A folder in a project of Codex's desktop app.
    temporary,  // One of the folders that Codex makes for a day; all of them are one group.
    folder,     // Any other.
    unknown,    // For callers: the conversation has no folder.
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
// From ".codex-global-state.json" in Codex home. Blocks.
std::vector<ProjectRoot> read_projects_from(const std::filesystem::path& global_state_file);

struct Group {
    std::string key;  // The same for all of the group.
    GroupKind kind;
    std::optional<std::string> project_name;
};
Group classify_cwd(const std::string& cwd, const std::vector<ProjectRoot>& projects,
                   const std::optional<std::string>& home);

// With "~" for the home folder.
std::string display_path(const std::string& path, const std::optional<std::string>& home);

}  // namespace desktop_lib::commands::codex_cleanup
