#include "commands/codex/project_folders.h"

#include <set>

#include "base/files.h"
#include "base/json/json_file.h"
#include "base/paths.h"
#include "base/text.h"
#include "commands/codex/configuration/codex_config.h"

namespace desktop_lib::commands::codex {

namespace {

struct ProjectFolder {
    std::string name, path;
    std::optional<std::string> trust_level;

    static constexpr auto fields = std::tuple{
        json::required("name", &ProjectFolder::name),
        json::required("path", &ProjectFolder::path),
        json::optional("trustLevel", &ProjectFolder::trust_level),
    };
};

std::string display_name_for_path(const std::string& path) {
    const auto name = paths::name_of(path);
    return name && !text::trim(*name).empty() ? text::to_valid_utf8(*name) : path;
}

// Returns the projects in "config.toml", sorted by name.
std::vector<ProjectFolder> configured_projects() {
    std::optional<toml::Document> config;
    try {
        config = codex_config::read();
    } catch (const toml::ParseError& error) {
        throw Failure(fmt::format("解析当前工具项目配置失败: {}", error.message()));
    } catch (const Failure&) {
        // Go on without a file that can't be read: Codex's app may have saved projects, too.
    }
    std::multimap<std::pair<std::string, std::string>, ProjectFolder> by_name;
    if (!config || !config->root()["projects"].is_table()) return {};
    for (const auto& entry : config->root()["projects"].items()) {
        const std::string path(text::trim(entry.key()));
        if (path.empty()) continue;
        const auto name = display_name_for_path(path);
        const auto trust = entry.is_table() ? entry["trust_level"].string() : std::nullopt;
        by_name.emplace(std::pair(text::lower(name), path), ProjectFolder{name, path, trust});
    }
    std::vector<ProjectFolder> projects;
    for (auto& [key, project] : by_name) projects.push_back(std::move(project));
    return projects;
}

void add_texts(const json::Value& list, std::vector<std::string>& texts) {
    if (!list.array()) return;
    for (const auto& element : *list.array()) {
        const auto text = text::trim(element.string() ? std::string_view(*element.string()) : "");
        if (!text.empty()) texts.emplace_back(text);
    }
}

// Returns the folders of the projects in Codex's desktop app, or nothing if the app hasn't saved
// any list of projects.
std::optional<std::vector<std::string>> project_paths_of_app(const Path& codex_home) {
    const auto state =
        json::try_parse_file(codex_home / ".codex-global-state.json").value_or(nullptr);
    const auto& order = state["project-order"];
    const auto& saved = state["electron-saved-workspace-roots"];
    const auto& active = state["active-workspace-roots"];
    if (!order.array() && !saved.array() && !active.array()) return {};

    std::vector<std::string> ids, paths;
    add_texts(order, ids);
    for (const auto& id : ids) add_texts(state["local-projects"][id]["rootPaths"], paths);
    add_texts(saved, paths);
    add_texts(active, paths);
    return paths;
}

std::optional<std::string> canonical_folder(const std::string& path) {
    try {
        const auto canonical = paths::canonical(path);
        return files::is_folder(canonical) ? std::optional(paths::text_of(canonical))
                                           : std::nullopt;
    } catch (const SystemFailure&) {
        return {};
    }
}

// Returns the folders that Codex's app shows, in the app's order. Without the app, returns those in
// "config.toml", sorted by name. Leaves out repeated and missing folders. Throws a Failure if
// "config.toml" can't be parsed.
std::vector<ProjectFolder> project_folders() {
    const auto codex_home = codex_dir();
    const auto configured = configured_projects();
    std::map<std::string, const ProjectFolder*> by_folder;
    std::vector<std::string> configured_paths;
    for (const auto& project : configured) {
        configured_paths.push_back(project.path);
        if (const auto folder = canonical_folder(project.path))
            by_folder.emplace(*folder, &project);
    }

    std::vector<ProjectFolder> projects;
    std::set<std::string> listed;
    for (const auto& path : project_paths_of_app(codex_home).value_or(configured_paths)) {
        const auto folder = canonical_folder(path);
        if (!folder || !listed.insert(*folder).second) continue;
        const auto known = by_folder.find(*folder);
        auto& project = projects.emplace_back(display_name_for_path(path), *folder);
        if (known == by_folder.end()) continue;
        project.name = known->second->name;
        project.trust_level = known->second->trust_level;
    }
    return projects;
}

}  // namespace

void add_project_commands(Commands& commands) {
    commands.in_background("list_codex_projects", project_folders);
    commands.set_unexpected_error_text("list_codex_projects", "读取当前工具项目失败: {}");
}

}  // namespace desktop_lib::commands::codex
