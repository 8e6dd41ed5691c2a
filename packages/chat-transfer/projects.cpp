/*
 * Looks for a match by id, then by a shared folder, then by name. Each pass covers all local
 * projects before the next one begins, so a shared folder wins over an equal name that comes
 * earlier in the list. Within a pass, the first project wins.
 */
#include "chat-transfer/projects.h"

#include <set>

#include "base/text.h"

namespace korvel_chat_transfer {

namespace text = korvel::text;

namespace {

// Makes the paths of project folders from different devices comparable: replaces backslashes with
// slashes, and removes blanks around the path and slashes at its end.
std::string normalize_project_root(std::string_view root) {
    std::string result(text::trim(root));
    std::ranges::replace(result, '\\', '/');
    // A path of slashes only, such as "/", stays as it is instead of becoming empty.
    const auto last = result.find_last_not_of('/');
    if (last != std::string::npos) result.resize(last + 1);
    return result;
}

}  // namespace

ProjectMatch match_project(const ProjectDescriptor& received,
                           const std::vector<ProjectDescriptor>& local) {
    if (received.id && !received.id->empty()) {
        for (const auto& project : local) {
            if (project.id == received.id) return {project.id, ProjectMatchKind::by_id};
        }
    }

    std::set<std::string> roots;
    for (const auto& root : received.roots) roots.insert(normalize_project_root(root));
    // Otherwise, a blank root would match a blank root of any local project.
    roots.erase("");
    const auto is_shared = [&](const std::string& root) {
        return roots.contains(normalize_project_root(root));
    };
    for (const auto& project : local) {
        if (std::ranges::any_of(project.roots, is_shared)) {
            return {project.id, ProjectMatchKind::by_root};
        }
    }

    const auto name = text::trim(received.name);
    for (const auto& project : local) {
        if (!name.empty() && text::trim(project.name) == name) {
            return {project.id, ProjectMatchKind::by_name};
        }
    }
    return {};
}

}  // namespace korvel_chat_transfer
