/*
 * Turns one Codex thread into an encrypted package. The thread's rollout is parsed into events,
 * which are aligned with what the registry knows from earlier transfers, and then written with
 * attachments and a manifest into a staging folder that is sealed into the output file. The
 * rollout's state is taken before parsing and compared again before sealing, so a thread that
 * changes meanwhile isn't sent. Saving the result in the registry comes last.
 */
#include "commands/transfer/codex_transfer/export.h"

#include "base/files.h"
#include "base/times.h"
#include "chat-transfer/identity.h"
#include "chat-transfer/package.h"
#include "commands/codex/codex_projects.h"
#include "commands/transfer/codex_transfer/attachments.h"
#include "commands/transfer/codex_transfer/friendly.h"
#include "commands/transfer/codex_transfer/staging.h"
#include "deployment.h"

namespace desktop_lib::commands::codex_transfer {

using korvel_chat_transfer::Compatibility;

namespace {

constexpr auto cannot_create = "暂时无法创建迁移文件。";

// Returns nothing for a thread that belongs to no project; the package then names none.
std::optional<korvel_chat_transfer::ProjectDescriptor> project_of(const Path& codex_home,
                                                                  const std::string& thread_id) {
    const auto project = codex_projects::project_of_thread(codex_home, thread_id);
    if (!project) return {};
    return korvel_chat_transfer::ProjectDescriptor{project->id, project->name, project->roots};
}

}  // namespace

ExportedPackage export_codex_chatpack_to(const App& app, const std::string& thread_id,
                                         const Path& output, std::string_view password,
                                         std::size_t account_id_bytes) {
    const auto codex_home = codex::codex_dir();
    const auto thread = query_thread(codex_home, thread_id);
    // This must come before parsing. Taken later, it would miss changes made while the events were
    // being read.
    const auto state_before = friendly("rollout_metadata", "暂时无法读取这条聊天记录。",
                                       [&] { return rollout_state(thread); });

    const auto registry =
        load_registry(app, [&](const auto& id, const auto&) { return id == thread_id; });
    const auto known = registry.threads.find(thread_id);
    // Points into `registry`, which must stay alive and unchanged while `entry` is in use. It is
    // null if the registry doesn't know the thread.
    const auto* const entry = known == registry.threads.end() ? nullptr : &known->second;
    // A registered thread keeps its conversation id, so the other side can recognize it. Otherwise
    // the id is derived from the thread id, so exporting the same thread again gives the same one.
    const auto conversation_id =
        entry ? entry->conversation_id : "conv_" + short_hash({"codex-native", thread_id});

    auto rollout = parse_rollout(thread, conversation_id, registry.device_id, codex_home);
    auto events = align_imported_prefix(std::move(rollout.events), entry, thread, codex_home);
    // The conversation's head below is the last event, so there must be at least one.
    if (events.empty()) throw Failure("这条聊天尚无可迁移内容。");

    const auto staging = friendly("create_staging", cannot_create, [] { return Staging(); });
    const auto payload = staging.path() / "payload";
    const auto attachments = payload / "blobs";
    auto written = friendly("write_blob", cannot_create, [&] {
        return write_attachments(attachments, events, std::move(rollout.blobs));
    });
    // The initializers run in this order, so `heads` reads the last event before `events` is moved
    // away. Keep it that way.
    PortableConversation conversation{
        .conversation_id = conversation_id,
        .title = thread.title,
        .heads = {events.back().event_id},
        // Says whether a part of the conversation is missing. Receivers can import the conversation
        // in both cases.
        .compatibility = rollout.incomplete || written.some_missing
                             ? Compatibility::native_compatible
                             : Compatibility::lossless_converted,
        .source = {registry.device_id, "desktop", deployment::client_platform, thread.cli_version,
                   thread.history_mode},
        .project = project_of(codex_home, thread_id),
        .events = std::move(events),
        .blobs = std::move(written.attachments),
        .created_at = times::to_rfc3339(times::utc_now()),
    };
    // Names the snapshot saved by the previous export or import as the one that this one builds
    // on.
    if (entry) conversation.base_snapshot_ids = {entry->snapshot_id};
    // Computed from the conversation's own members, because the local events and attachments have
    // been moved into it.
    conversation.snapshot_id =
        korvel_chat_transfer::snapshot_id(conversation_id, conversation.events, conversation.blobs);

    friendly("write_conversation", cannot_create,
             [&] { korvel_chat_transfer::write_portable_conversation(payload, conversation); });

    constexpr auto changed = "聊天在导出期间发生了变化,请重新导出。";
    // If the state can't be read any more, the user gets the same message as for a change.
    if (friendly("rollout_recheck", changed, [&] { return rollout_state(thread); }) !=
        state_before) {
        throw Failure(changed);
    }

    // The manifest is built from the files in the payload, so the conversation must be written
    // already. It must itself be in the folder before sealing.
    const auto manifest = friendly("build_manifest", "聊天记录校验失败。", [&] {
        return korvel_chat_transfer::build_manifest(payload, conversation);
    });
    friendly("write_manifest", cannot_create, [&] {
        files::write_all(files::create_private(payload / "manifest.json", files::Existing::replace),
                         json::to_text(manifest));
    });
    friendly("seal_package", "迁移文件加密失败,请重试。",
             [&] { korvel_chat_transfer::seal_directory(payload, output, password); });

    const auto package_bytes =
        friendly("export_package_metadata", "暂时无法读取已准备的聊天记录,请重新导出。",
                 [&] { return files::info(output).value().size; });
    // Estimate before save_thread, which takes the events out of the conversation.
    const auto stored_bytes =
        estimated_mobile_storage_bytes(conversation, package_bytes, account_id_bytes);
    // An export that fails earlier never gets here. The attachments are still read from the
    // staging folder, so `staging` must live until this returns. A thread that was once imported
    // keeps its boundary between imported and later events.
    save_thread(
        app, thread_id,
        {.conversation_id = conversation_id,
         .snapshot_id = conversation.snapshot_id,
         .base_events = std::move(conversation.events),
         .imported_event_count = entry ? imported_boundary(*entry, thread_id) : std::nullopt,
         .events_schema = RegistryThread::current_schema},
        attachments);
    return {package_bytes, stored_bytes};
}

}  // namespace desktop_lib::commands::codex_transfer
