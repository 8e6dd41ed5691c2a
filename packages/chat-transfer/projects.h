#pragma once

#include "chat-transfer/conversation.h"

// Finds the local project that a received conversation belongs to.
namespace korvel_chat_transfer {

enum class ProjectMatchKind {
    by_id,
    by_root,
    by_name,  // a suggestion only: another folder may bear the same name
    none,
};
constexpr auto json_names(ProjectMatchKind) {
    return std::array{
        json::named("exact", ProjectMatchKind::by_id),
        json::named("byRoot", ProjectMatchKind::by_root),
        json::named("candidate", ProjectMatchKind::by_name),
        json::named("none", ProjectMatchKind::none),
    };
}

struct ProjectMatch {
    std::optional<std::string> id;
    ProjectMatchKind kind = ProjectMatchKind::none;
};
ProjectMatch match_project(const ProjectDescriptor& received,
                           const std::vector<ProjectDescriptor>& local);

}  // namespace korvel_chat_transfer
