#pragma once

#include <optional>
#include <string>
#include <vector>

#include "commands/codex/home.h"

// The projects of Codex's desktop app: named groups of folders in its state database, which we only
// read. All functions block and never throw: what can't be read is left out.
namespace desktop_lib::commands::codex_projects {

struct CodexProject {
    std::string id, name;
    std::vector<std::string> roots;
};

std::vector<CodexProject> list_codex_projects(const codex::Path& codex_home);

std::optional<CodexProject> project_of_thread(const codex::Path& codex_home,
                                              const std::string& thread_id);

}  // namespace desktop_lib::commands::codex_projects
