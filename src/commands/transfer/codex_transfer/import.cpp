/*
 * Opens received packages, either to preview them or to import them into Codex. Both ways decrypt
 * the upload into a staging folder and validate it before anything is read from it. An import then
 * compares the conversation with the registered threads that carry it, and either reports an
 * existing thread or has Codex create a new one and registers that. Imports run one after another,
 * so each sees what the previous one registered.
 */
#include "commands/transfer/codex_transfer/import.h"

#include "base/files.h"
#include "base/text.h"
#include "chat-transfer/package.h"
#include "commands/codex/codex_projects.h"
#include "commands/codex/tool/spawn_candidates.h"
#include "commands/transfer/codex_transfer/friendly.h"
#include "commands/transfer/codex_transfer/materialize.h"
#include "commands/transfer/codex_transfer/merge.h"
#include "commands/transfer/codex_transfer/session.h"
#include "commands/transfer/codex_transfer/staging.h"

namespace desktop_lib::commands::codex_transfer {

using codex_projects::CodexProject;
using korvel_chat_transfer::ProjectDescriptor;
using korvel_chat_transfer::ProjectMatch;

namespace {

// The names of the steps of opening a package, for the log.
struct Stages {
    // Separate names for preview and import show in the log which of the two failed.
    std::string_view staging, open, validate;
};
constexpr Stages preview_stages{"preview_staging", "preview_open", "preview_validate"};
constexpr Stages import_stages{"import_staging", "open_package", "validate_package"};

// A decrypted package whose content has been validated.
struct OpenedPackage {
    // Keep the package alive while its payload is in use: add_thread still reads the attachments
    // from the folder after Codex has created the thread.
    Staging staging;
    PortableConversation conversation;

    Path payload() const { return staging.path() / "payload"; }
};
OpenedPackage open_package(const StoredPackage& package, const Stages& stages) {
    OpenedPackage opened{
        friendly(stages.staging, "暂时无法读取迁移文件。", [] { return Staging(); }), {}};
    const auto payload = opened.payload();
    // A wrong password and a damaged file give the same message; the log has the cause. Validation
    // follows as a step of its own, because it needs the decrypted files.
    friendly(stages.open, "迁移密码不正确,或文件已经损坏。",
             [&] { korvel_chat_transfer::open_archive(package.file, payload, package.password); });
    opened.conversation = friendly(stages.validate, "迁移文件校验失败,无法导入。", [&] {
        return korvel_chat_transfer::validate_payload(payload).conversation;
    });
    return opened;
}

ProjectMatch match_local_project(const std::optional<ProjectDescriptor>& project,
                                 const std::vector<CodexProject>& local) {
    // Without a project in the package, the result is a default match, and the local projects
    // aren't looked at.
    if (!project) return {};
    std::vector<ProjectDescriptor> descriptors;
    for (const auto& [id, name, roots] : local) descriptors.push_back({id, name, roots});
    return korvel_chat_transfer::match_project(*project, descriptors);
}

// Returns the local project to which the thread can be assigned without asking the user. It isn't
// enough that a project has the same name.
std::optional<std::string> auto_assignable_project(const std::optional<ProjectDescriptor>& project,
                                                   const std::vector<CodexProject>& local) {
    const auto match = match_local_project(project, local);
    // A match by name alone is dropped here, though the preview still reports it. The thread is
    // then created without a project.
    return match.kind == ProjectMatchKind::by_name ? std::nullopt : match.id;
}

ImportOutcome outcome_of(const std::optional<RelatedThread>& local) {
    // No related thread means that no registered thread carries this conversation yet.
    if (!local) return ImportOutcome::added;
    // There is no default, so that compilers can warn if a Relation is added without an outcome.
    switch (local->relation) {
        case Relation::same:
            return ImportOutcome::unchanged;
        case Relation::newer_here:
            return ImportOutcome::newer_kept;
        case Relation::newer_there:
            return ImportOutcome::updated;
        case Relation::branched:
            return ImportOutcome::branch_created;
        case Relation::unrelated:
            return ImportOutcome::separate_copy;
    }
}

// Imports the conversation as a new thread, and saves which conversation the thread contains, so
// that later imports recognize it. If saving fails, deletes the thread again.
Task<std::string> add_thread(App& app, const OpenedPackage& opened, std::string work_dir) {
    // `opened` is only a reference, so the caller must keep the package until this task has
    // finished.
    const auto& conversation = opened.conversation;
    const auto codex_home = codex::codex_dir();
    // The first candidate creates the thread and, if necessary, deletes it again.
    const auto programs = co_await blocking(remote::codex_spawn_candidates);
    if (programs.empty()) throw Failure("请先安装 Codex CLI。");
    const auto project_id = co_await blocking([&] {
        return auto_assignable_project(conversation.project,
                                       codex_projects::list_codex_projects(codex_home));
    });
    // From here on the thread exists in Codex, so a later failure has to remove it.
    const auto thread_id = co_await materialize_with_codex(programs[0], codex_home, conversation,
                                                           work_dir, project_id);

    // A handler can't contain co_await, so the failure is kept here and the thread is deleted
    // after the try block.
    std::optional<Failure> problem;
    try {
        co_await blocking([&] {
            // All events count as imported: with 12 events, the boundary is 12, and what the user
            // adds in Codex comes after it. The events are copied, because the caller still uses
            // the conversation.
            save_thread(app, thread_id,
                        {.conversation_id = conversation.conversation_id,
                         .snapshot_id = conversation.snapshot_id,
                         .base_events = conversation.events,
                         .imported_event_count = conversation.events.size(),
                         .events_schema = RegistryThread::current_schema},
                        opened.payload() / "blobs");
        });
        co_return thread_id;
    } catch (const Failure& failure) {
        problem = failure;
    }
    try {
        co_await delete_codex_thread(programs[0], codex_home, thread_id);
    } catch (const Failure& failure) {
        // A failed deletion is only logged, so that the user sees the first failure, which
        // explains why the import didn't work.
        log_line("codex chat transfer rollback failed: {}", failure.message());
    }
    throw *problem;
}

}  // namespace

ChatpackPreview preview_received_chatpack(const std::string& upload_id) {
    // Only the conversation is kept. The rest of the opened package ends with this statement, so
    // nothing below may use its files.
    const auto conversation =
        open_package(received_package_of(upload_id), preview_stages).conversation;
    ChatpackPreview preview{.title = conversation.title,
                            .event_count = conversation.events.size(),
                            .compatibility = conversation.compatibility};
    const auto& project = conversation.project;
    if (!project) return preview;

    const auto local = codex_projects::list_codex_projects(codex::codex_dir());
    const auto match = match_local_project(project, local);
    // Without a match, the id is empty and equals no project's id, so the search ends at
    // `local.end()`.
    const auto matched = std::ranges::find(local, match.id, &CodexProject::id);
    // Starts with the sender's folders and prefers those of the matched project. If the package
    // says /home/a/app and the local project /work/app, /work/app is suggested. A local project
    // without folders leaves the sender's.
    auto roots = project->roots;
    if (matched != local.end()) {
        preview.matched_project_name = matched->name;
        if (!matched->roots.empty()) roots = matched->roots;
    }
    preview.project_name = project->name;
    preview.match_kind = match.kind;
    if (!roots.empty()) {
        preview.suggested_work_dir = roots[0];
        // The suggestion may be a path from another computer, so the preview also says whether it
        // exists here.
        preview.suggested_work_dir_exists = files::is_folder(roots[0]);
    }
    return preview;
}

Task<ImportReport> import_received_chatpack(App& app, std::string upload_id, std::string work_dir) {
    // Import one package at a time: two imports of the same conversation would create two threads.
    static TaskMutex importing;
    // Held until the task ends, also if it throws. The package is looked up only afterwards, so a
    // waiting import uses the state at its turn.
    const auto held = co_await importing.lock();

    const auto package = received_package_of(upload_id);
    work_dir = std::string(text::trim(work_dir));
    if (work_dir.empty()) throw Failure("请先选择这条聊天在本机的工作目录。");
    const auto opened = co_await blocking([&] {
        // Check the folder first, so that a wrong choice fails before the package is decrypted.
        if (!files::is_folder(work_dir)) throw Failure("所选的工作目录不存在,请重新选择。");
        return open_package(package, import_stages);
    });
    const auto& conversation = opened.conversation;

    // The outcome starts as unsupported, and a conversation that can only be viewed returns with
    // it right away, without a thread id.
    ImportReport report{.conversation_id = conversation.conversation_id,
                        .snapshot_id = conversation.snapshot_id,
                        .compatibility = conversation.compatibility,
                        .title = conversation.title,
                        .event_count = conversation.events.size(),
                        .outcome = ImportOutcome::unsupported};
    if (conversation.compatibility == Compatibility::view_only) co_return report;

    // Selects by conversation and not by thread, because several local threads can carry the same
    // conversation, for example after an update.
    const auto local = co_await blocking([&] {
        const auto carriers = load_registry(app, [&](const auto&, const auto& conversation_id) {
            return conversation_id == conversation.conversation_id;
        });
        return compare_registered_threads(codex::codex_dir(), carriers, conversation);
    });
    report.outcome = outcome_of(local);
    if (report.outcome == ImportOutcome::unchanged || report.outcome == ImportOutcome::newer_kept) {
        // `local` is filled here, because outcome_of returns `added` when it is empty.
        report.imported_thread_id = local->thread_id;
    } else {
        // The other outcomes create a new thread, even `updated`: the older local thread isn't
        // extended here.
        report.imported_thread_id = co_await add_thread(app, opened, work_dir);
    }
    co_return report;
}

}  // namespace desktop_lib::commands::codex_transfer
