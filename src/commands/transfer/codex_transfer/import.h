#pragma once

#include "bridge/app.h"
#include "chat-transfer/projects.h"
#include "net/task.h"

// Shows and imports the packages that a phone has uploaded.
namespace desktop_lib::commands::codex_transfer {

using korvel_chat_transfer::Compatibility;
using korvel_chat_transfer::ProjectMatchKind;

struct ChatpackPreview {
    std::string title;
    std::uint64_t event_count = 0;
    Compatibility compatibility;
    std::optional<std::string> project_name;          // on the device that sent it
    std::optional<std::string> matched_project_name;  // on this computer
    ProjectMatchKind match_kind = ProjectMatchKind::none;
    std::optional<std::string> suggested_work_dir;
    bool suggested_work_dir_exists = false;

    static constexpr auto fields = std::tuple{
        json::required("title", &ChatpackPreview::title),
        json::required("eventCount", &ChatpackPreview::event_count),
        json::required("compatibility", &ChatpackPreview::compatibility),
        json::optional("projectName", &ChatpackPreview::project_name),
        json::optional("matchedProjectName", &ChatpackPreview::matched_project_name),
        json::required("matchKind", &ChatpackPreview::match_kind),
        json::optional("suggestedWorkDir", &ChatpackPreview::suggested_work_dir),
        json::required("suggestedWorkDirExists", &ChatpackPreview::suggested_work_dir_exists),
    };
};
ChatpackPreview preview_received_chatpack(const std::string& upload_id);

// The result of an import. Existing threads are never changed: a conversation that continues one,
// or differs from it, becomes a new thread.
enum class ImportOutcome {
    added,
    unchanged,
    updated,
    newer_kept,
    branch_created,
    separate_copy,
    unsupported,
};
constexpr auto json_names(ImportOutcome) {
    using enum ImportOutcome;
    return std::array{
        json::named("added", added),
        json::named("unchanged", unchanged),
        json::named("updated", updated),
        json::named("newer_kept", newer_kept),
        json::named("branch_created", branch_created),
        json::named("separate_copy", separate_copy),
        json::named("unsupported", unsupported),
    };
}

struct ImportReport {
    std::string conversation_id, snapshot_id;
    Compatibility compatibility;
    std::optional<std::string> imported_thread_id;  // the thread that contains the conversation
    std::string title;
    std::uint64_t event_count = 0;
    ImportOutcome outcome;

    static constexpr auto fields = std::tuple{
        json::required("conversationId", &ImportReport::conversation_id),
        json::required("snapshotId", &ImportReport::snapshot_id),
        json::required("compatibility", &ImportReport::compatibility),
        json::optional("importedThreadId", &ImportReport::imported_thread_id),
        json::required("title", &ImportReport::title),
        json::required("eventCount", &ImportReport::event_count),
        json::required("outcome", &ImportReport::outcome),
    };
};
// Waits while another import is running.
Task<ImportReport> import_received_chatpack(App& app, std::string upload_id, std::string work_dir);

}  // namespace desktop_lib::commands::codex_transfer
