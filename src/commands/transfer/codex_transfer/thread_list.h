#pragma once

#include "commands/sessions/codex_cleanup/working_folders.h"

namespace desktop_lib::commands::codex_transfer {

using codex_cleanup::GroupKind;

// A thread that the user can send, with its group in the list: a project of Codex's desktop app, or
// else the thread's working folder.
struct TransferThread {
    std::string id, title, preview;
    std::int64_t updated_at = 0, recency_at = 0;  // ms
    std::uint64_t bytes = 0;                      // size of its rollout file
    std::string codex_version;                    // may be empty
    std::string history_mode;
    std::optional<std::string> group_cwd, group_display_cwd;
    GroupKind group_kind = GroupKind::unknown;
    std::optional<std::string> project_name;
    std::optional<std::int64_t> project_order;  // position in the sidebar, 0 at the top

    static constexpr auto fields = std::tuple{
        json::required("id", &TransferThread::id),
        json::required("title", &TransferThread::title),
        json::required("preview", &TransferThread::preview),
        json::required("updatedAt", &TransferThread::updated_at),
        json::required("recencyAt", &TransferThread::recency_at),
        json::required("bytes", &TransferThread::bytes),
        json::required("codexVersion", &TransferThread::codex_version),
        json::required("historyMode", &TransferThread::history_mode),
        json::optional("groupCwd", &TransferThread::group_cwd),
        json::optional("groupDisplayCwd", &TransferThread::group_display_cwd),
        json::required("groupKind", &TransferThread::group_kind),
        json::optional("projectName", &TransferThread::project_name),
        json::optional("projectOrder", &TransferThread::project_order),
    };
};

// Returns the newest 200 threads that Codex's desktop app lists or, if the user has never used that
// app, that `codex resume` lists.
std::vector<TransferThread> list_codex_transfer_threads();

}  // namespace desktop_lib::commands::codex_transfer
