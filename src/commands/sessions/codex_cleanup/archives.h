#pragma once

#include <optional>
#include <string>
#include <vector>

#include "commands/sessions/codex_cleanup/working_folders.h"

// Lists the threads that the user has archived in Codex, and checks whether the installed Codex can
// delete them.
namespace desktop_lib::commands::codex_cleanup {

// Whether Codex has already extracted memories from a thread and merged them into its long-term
// memory.
enum class MemoryState { merged, pending, not_extracted, unknown };
constexpr auto json_names(MemoryState) {
    using enum MemoryState;
    return std::array{json::named("merged", merged), json::named("pending", pending),
                      json::named("not_extracted", not_extracted), json::named("unknown", unknown)};
}

struct ArchiveItem {
    std::string id;
    std::string path;
    std::uint64_t bytes = 0;
    std::int64_t last_active_ms = 0;
    std::optional<std::string> title;
    MemoryState memory = MemoryState::unknown;

    static constexpr auto fields = std::tuple{
        json::required("id", &ArchiveItem::id),
        json::required("path", &ArchiveItem::path),
        json::required("bytes", &ArchiveItem::bytes),
        json::required("lastActiveMs", &ArchiveItem::last_active_ms),
        json::optional("title", &ArchiveItem::title),
        json::required("memory", &ArchiveItem::memory),
    };
};

struct ProjectGroup {
    std::optional<std::string> cwd, display_cwd;
    GroupKind kind = GroupKind::unknown;
    std::optional<std::string> project_name;
    bool exists = false;  // Whether the folder exists.
    std::uint64_t total_bytes = 0;
    std::vector<ArchiveItem> sessions;  // the largest first

    static constexpr auto fields = std::tuple{
        json::optional("cwd", &ProjectGroup::cwd),
        json::optional("displayCwd", &ProjectGroup::display_cwd),
        json::required("kind", &ProjectGroup::kind),
        json::optional("projectName", &ProjectGroup::project_name),
        json::required("exists", &ProjectGroup::exists),
        json::required("totalBytes", &ProjectGroup::total_bytes),
        json::required("sessions", &ProjectGroup::sessions),
    };
};

// Whether the installed Codex can delete threads.
struct EnvCheck {
    bool ready = false;
    std::optional<std::string> codex_bin;
    bool codex_bundled = false;  // The program is part of Codex's desktop app.
    std::optional<std::string> codex_version;
    bool version_ok = false;
    std::string min_version;
    std::string archive_dir;
    bool archive_readable = true;
    std::optional<std::string> notice;  // Why threads can't be deleted, for the user.

    static constexpr auto fields = std::tuple{
        json::required("ready", &EnvCheck::ready),
        json::optional("codexBin", &EnvCheck::codex_bin),
        json::required("codexBundled", &EnvCheck::codex_bundled),
        json::optional("codexVersion", &EnvCheck::codex_version),
        json::required("versionOk", &EnvCheck::version_ok),
        json::required("minVersion", &EnvCheck::min_version),
        json::required("archiveDir", &EnvCheck::archive_dir),
        json::required("archiveReadable", &EnvCheck::archive_readable),
        json::optional("notice", &EnvCheck::notice),
    };
};

struct ArchiveScan {
    std::vector<ProjectGroup> projects;  // the largest first
    std::uint64_t total_bytes = 0, total_count = 0;
    EnvCheck env;

    static constexpr auto fields = std::tuple{
        json::required("projects", &ArchiveScan::projects),
        json::required("totalBytes", &ArchiveScan::total_bytes),
        json::required("totalCount", &ArchiveScan::total_count),
        json::required("env", &ArchiveScan::env),
    };
};

// Looks for archived threads and for Codex. Changes nothing. Blocks.
ArchiveScan scan_impl();

// Returns whether a Codex with this output of `codex --version` can delete threads.
bool is_recent_enough(const std::string& version);

}  // namespace desktop_lib::commands::codex_cleanup
