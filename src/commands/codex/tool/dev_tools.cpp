#include "commands/codex/tool/dev_tools.h"

#include "base/files.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/text.h"
#include "commands/codex/configuration/relay_status.h"
#include "commands/codex/tool/dev_tools_install.h"

namespace desktop_lib::commands::dev_tools {

namespace {

using files::Path;

// Returns a version such as "v22.1.0" as numbers, so that it is sorted after "v9.0.0".
std::vector<int> version_of(const Path& folder) {
    std::vector<int> numbers;
    const auto name = folder.filename().native();
    for (const auto part : std::views::split(std::string_view(name).substr(1), '.')) {
        std::from_chars(part.data(), part.data() + part.size(), numbers.emplace_back());
    }
    return numbers;
}

}  // namespace

std::vector<Path> nvm_folders(const Path& home) {
    auto folders = files::entries_or_none(home / ".nvm/versions/node");
    std::ranges::sort(folders, std::ranges::greater(), version_of);
    for (auto& folder : folders) folder /= "bin";
    return folders;
}

namespace {

// Returns whether the program is the copy that belongs to Codex's desktop application.
bool is_in_application(const Path& program) {
    std::error_code ignored;
    const auto resolved = std::filesystem::canonical(program, ignored);
    constexpr auto inside = ".app/Contents/";
    return program.native().contains(inside) || resolved.native().contains(inside);
}

}  // namespace

std::optional<Path> codex_cli_path() {
    auto folders = process::path_folders();
    const auto add = [&](const auto& more) {
        folders.insert(folders.end(), std::begin(more), std::end(more));
    };
    add(std::array{"/opt/homebrew/bin", "/usr/local/bin", "/usr/bin"});
    if (const auto home = paths::home_folder()) {
        add(std::array{*home / ".local/bin", *home / ".npm-global/bin", *home / "bin",
                       *home / ".volta/bin"});
        add(nvm_folders(*home));
    }
    for (const auto& folder : folders) {
        const auto program = folder / "codex";
        if (files::is_file(program) && !is_in_application(program)) return program;
    }
    return {};
}

namespace {

struct ToolState {
    bool installed = false;
    bool applied = false;  // Codex works through Korvel.
    std::optional<std::string> path;

    static constexpr auto fields = std::tuple{
        json::required("installed", &ToolState::installed),
        json::required("applied", &ToolState::applied),
        json::left_out("path", &ToolState::path),
    };
};

struct DevToolsStatus {
    ToolState codex;

    static constexpr auto fields = std::tuple{json::required("codex", &DevToolsStatus::codex)};
};

DevToolsStatus dev_tools_status() {
    const auto path = codex_cli_path();
    return {{
        .installed = path.has_value(),
        .applied = codex::relay_currently_applied(),
        .path = path ? std::optional(paths::text_of(*path)) : std::nullopt,
    }};
}

}  // namespace

void add_commands(Commands& commands) {
    commands.in_background("dev_tools_status", dev_tools_status);
    commands.set_unexpected_error_text("dev_tools_status", "状态检测任务失败: {}");
}

}  // namespace desktop_lib::commands::dev_tools
