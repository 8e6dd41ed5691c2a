/*
 * Finds the programs that can start Codex and serves commands that report them, the computer's
 * name and details of folders and paths. codex_spawn_candidates() does the search and returns at
 * most two paths, the preferred one first. list_codex_spawn_candidates() turns them into text and
 * adds a remedy only if there are none. add_spawn_commands() binds the functions to their command
 * names. The functions here keep no state of their own between calls.
 */
#include "commands/codex/tool/spawn_candidates.h"

#include "base/paths.h"
#include "base/process.h"
#include "base/text.h"
#include "commands/codex/app/codex_app.h"
#include "commands/codex/app/codex_host.h"
#include "commands/codex/tool/dev_tools.h"
#include "commands/codex/tool/program.h"

namespace desktop_lib::commands::remote {

namespace {

// What the user can do if no Codex program was found.
enum class SpawnRemedy { open_official_app, install_cli };
constexpr auto json_names(SpawnRemedy) {
    return std::array{json::named("open_official_app", SpawnRemedy::open_official_app),
                      json::named("install_cli", SpawnRemedy::install_cli)};
}

struct CodexSpawnCandidates {
    std::vector<std::string> paths;
    std::optional<bool> official_app_installed;
    std::optional<SpawnRemedy> remedy;

    static constexpr auto fields = std::tuple{
        json::required("paths", &CodexSpawnCandidates::paths),
        json::optional("officialAppInstalled", &CodexSpawnCandidates::official_app_installed),
        json::optional("remedy", &CodexSpawnCandidates::remedy),
    };
};

CodexSpawnCandidates list_codex_spawn_candidates() {
    CodexSpawnCandidates result;
    for (const auto& path : codex_spawn_candidates()) result.paths.push_back(paths::text_of(path));
    if (result.paths.empty()) {
        const bool installed = codex_app::detect().installed;
        result.official_app_installed = installed;
        result.remedy = installed ? SpawnRemedy::open_official_app : SpawnRemedy::install_cli;
    }
    return result;
}

std::string get_machine_label() {
    using namespace std::chrono_literals;
    constexpr auto unnamed = "我的电脑";
    std::string output;
    try {
        output = process::run({"hostname"}, 5s).output;
    } catch (const Failure&) {
        return unnamed;
    }
    if (!text::is_valid_utf8(output)) return unnamed;

    constexpr std::string_view suffix = ".local";
    // Trim first, because a line break at the end would keep the suffix from matching:
    // "box.local\n" becomes "box". A name that is only ".local" becomes empty and gives the
    // default. `name` is a view into `output`, so the return statement makes a copy.
    auto name = text::trim(output);
    while (name.ends_with(suffix)) name.remove_suffix(suffix.size());
    return name.empty() ? unnamed : std::string(name);
}

std::string canonicalize_existing_dir(const std::string& given) {
    const auto path = text::trim(given);
    if (path.empty()) throw Failure("目录不能为空");
    std::error_code error;
    // This overload reports an error through `error` instead of throwing
    // std::filesystem::filesystem_error. A path that can't be examined gets the same message as a
    // missing one. Links are followed, so a link to a folder is accepted.
    const auto status = std::filesystem::status(path, error);
    if (error || !std::filesystem::exists(status)) throw Failure("目录不存在");
    if (!std::filesystem::is_directory(status)) throw Failure("请选择一个文件夹");
    try {
        return paths::text_of(paths::canonical(path));
    } catch (const Failure& failure) {
        throw Failure(fmt::format("无法读取目录：{}", failure.message()));
    }
}

std::string path_destination(const std::string& path) {
    return paths::text_of(paths::destination(path));
}

}  // namespace

std::vector<std::filesystem::path> codex_spawn_candidates() {
    std::vector<std::filesystem::path> candidates;
    if (const auto inside = codex_app::executable()) candidates.push_back(*inside);
    if (const auto tool = dev_tools::codex_cli_path()) {
        // If codex_host::CURRENT is true, the tool goes before the application's program,
        // otherwise after it. Take the iterator only after the push_back() above, which may
        // invalidate earlier ones. In an empty list both positions are the same.
        const auto place = codex_host::CURRENT ? candidates.begin() : candidates.end();
        candidates.insert(place, codex::startable(*tool));
    }
    // Both searches can lead to the same program. Dropping the last entry keeps the preferred
    // place.
    if (candidates.size() == 2 && paths::same(candidates[0], candidates[1])) candidates.pop_back();
    return candidates;
}

void add_spawn_commands(Commands& commands) {
    commands.in_order("list_codex_spawn_candidates", list_codex_spawn_candidates);
    commands.in_order("get_machine_label", get_machine_label);
    commands.in_order("canonicalize_existing_dir", canonicalize_existing_dir, "path");
    commands.in_order("path_destination", path_destination, "path");
}

}  // namespace desktop_lib::commands::remote
