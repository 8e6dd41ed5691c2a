#include "commands/codex/tool/codex_cli.h"

#include "base/paths.h"
#include "base/process.h"
#include "commands/codex/tool/dev_tools.h"
#include "commands/codex/tool/loopback.h"
#include "commands/codex/tool/program.h"
#include "commands/codex/tool/spawn_candidates.h"
#include "commands/codex/tool/terminals.h"

namespace desktop_lib::commands::codex_cli {

namespace {

struct CodexCliStatus {
    bool installed = false;
    std::optional<std::string> version;
    std::optional<std::string> path;

    static constexpr auto fields = std::tuple{
        json::required("installed", &CodexCliStatus::installed),
        json::optional("version", &CodexCliStatus::version),
        json::optional("path", &CodexCliStatus::path),
    };
};

CodexCliStatus codex_cli_status() {
    const auto tool = dev_tools::codex_cli_path();
    if (!tool) return {};
    return {
        .installed = true,
        .version = codex::probe_version_cached(*tool),
        .path = paths::text_of(*tool),
    };
}

// ---- Codex's self-check

struct CodexDoctorSummary {
    std::optional<std::string> source;  // "app" or "cli", depending on the program's path.
    std::optional<std::string> codex_version;
    std::optional<std::int64_t> schema_version;
    std::vector<std::string> lines;

    static constexpr auto fields = std::tuple{
        json::optional("source", &CodexDoctorSummary::source),
        json::optional("codexVersion", &CodexDoctorSummary::codex_version),
        json::optional("schemaVersion", &CodexDoctorSummary::schema_version),
        json::required("lines", &CodexDoctorSummary::lines),
    };
};

CodexDoctorSummary summary_of(const json::Value& report, const std::filesystem::path& program) {
    CodexDoctorSummary summary{
        .source = program.native().contains(".app/Contents/") ? "app" : "cli",
        .schema_version = report["schemaVersion"].integer(),
    };
    if (const auto* version = report["codexVersion"].string()) summary.codex_version = *version;
    for (const auto& [id, check] : *report["checks"].object()) {
        const auto text = [&](std::string_view key) {
            const auto* value = check[key].string();
            return value ? *value : "";
        };
        summary.lines.push_back(fmt::format("{}: {} {}", id, text("status"), text("summary")));
    }
    return summary;
}

CodexDoctorSummary codex_doctor_summary() {
    const auto programs = remote::codex_spawn_candidates();
    if (programs.empty()) return {};
    try {
        // Ignore the exit status: it reports a failure if one of the checks has failed, but the
        // report is complete nevertheless.
        const auto result =
            process::run({programs[0], {"doctor", "--json"}, codex::loopback_variables()},
                         codex::time_to_answer);
        const auto report = json::try_parse(result.output);
        if (report && (*report)["checks"].object()) return summary_of(*report, programs[0]);
    } catch (const SystemFailure&) {
        // The program can't be started, so the summary stays empty.
    }
    return {};
}

}  // namespace

void add_commands(Commands& commands) {
    commands.in_background("codex_cli_status", codex_cli_status);
    commands.in_background("codex_doctor_summary", codex_doctor_summary);
    commands.in_background("codex_detour", codex::codex_detour);
    commands.in_background("list_terminal_apps", list_terminal_apps);
    commands.in_background("open_codex_cli", open_codex_cli, "terminal", "directory");
}

}  // namespace desktop_lib::commands::codex_cli
