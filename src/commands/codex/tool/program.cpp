#include "commands/codex/tool/program.h"

#include "base/files.h"
#include "base/guarded.h"
#include "base/paths.h"
#include "base/process.h"
#include "commands/codex/tool/spawn_candidates.h"

namespace desktop_lib::commands::codex {

using std::filesystem::path;

namespace {

// Returns the program that an npm package's script starts. It is in another package, made for this
// type of processor.
std::optional<path> program_of_package(const path& script) {
#if defined(__aarch64__)
    const path program = "codex-linux-arm64/vendor/aarch64-unknown-linux-musl/bin/codex";
#else
    const path program = "codex-linux-x64/vendor/x86_64-unknown-linux-musl/bin/codex";
#endif
    const auto package = script.parent_path().parent_path();
    for (const auto& folder : {package / "node_modules/@openai", package.parent_path()}) {
        if (files::is_file(folder / program)) return folder / program;
    }
    return std::nullopt;
}

bool is_package_script(const path& file) {
    return file.extension() == ".js";
}

path native_executable(const path& candidate) {
    const auto file = paths::canonical(candidate);
    if (is_package_script(file)) {
        if (auto program = program_of_package(file)) return *program;
        throw Failure(paths::text_of(file));
    }
    // Start any other program as it is, because it may be the user's own script that starts Codex.
    // If `candidate` is a link and its target has another name, start the link. Version managers
    // need that, because they look at the name by which they are started.
    return file.filename() == candidate.filename() ? file : candidate;
}

struct Probed {
    std::int64_t modified_ns;
    std::string version;
};
Guarded<std::map<path, Probed>>& probed() {
    static Guarded<std::map<path, Probed>> probed;
    return probed;
}

// Returns the first word that looks like a version, such as "0.177.3".
std::optional<std::string> version_in(std::string_view output) {
    std::string word;
    for (const char c : fmt::format("{} ", output)) {
        if (!std::isspace(static_cast<unsigned char>(c))) {
            word += c;
            continue;
        }
        if (!word.empty() && word[0] >= '0' && word[0] <= '9' && word.contains('.')) return word;
        word.clear();
    }
    return std::nullopt;
}

}  // namespace

path startable(const path& tool) {
    if (process::find_program("node")) return tool;
    try {
        const auto file = paths::canonical(tool);
        return is_package_script(file) ? program_of_package(file).value_or(tool) : tool;
    } catch (const Failure&) {
        return tool;
    }
}

path resolve_catalog_source_bin() {
    const auto candidates = remote::codex_spawn_candidates();
    if (candidates.empty()) throw Failure("未找到可用的本机任务程序，无法读取模型目录");
    try {
        return native_executable(candidates[0]);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("无法定位本机任务程序：{}", failure.message()));
    }
}

std::optional<std::string> probe_version_cached(const path& program) {
    try {
        const auto info = files::info(program);
        if (!info) return std::nullopt;
        const auto known = probed().with([&](const auto& all) -> std::optional<std::string> {
            const auto found = all.find(program);
            if (found == all.end() || found->second.modified_ns != info->modified_ns) return {};
            return found->second.version;
        });
        if (known) return known;

        const auto result = process::run({startable(program), {"--version"}}, time_to_answer);
        auto version = result.exit.succeeded() ? version_in(result.output) : std::nullopt;
        if (version) {
            probed().with([&](auto& all) { all[program] = {info->modified_ns, *version}; });
        }
        return version;
    } catch (const Failure&) {
        return std::nullopt;
    }
}

}  // namespace desktop_lib::commands::codex
