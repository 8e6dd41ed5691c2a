/*
 * Connects the names of the page's commands with the functions that carry them out. Functions
 * wrapped in in_store work on a Store that they are given. The others are registered as they are:
 * initialize, clean_up and diagnostics, for example, take the App and open the store themselves.
 * Two commands that may take long run in the background, and the rest run in order.
 */
#include "commands/zelvo/zelvo_store/zelvo_store.h"

#include "commands/codex/home.h"
#include "commands/zelvo/zelvo_media/registry.h"
#include "commands/zelvo/zelvo_store/adoption.h"
#include "commands/zelvo/zelvo_store/approvals.h"
#include "commands/zelvo/zelvo_store/artifacts.h"
#include "commands/zelvo/zelvo_store/codex_threads.h"
#include "commands/zelvo/zelvo_store/directory.h"
#include "commands/zelvo/zelvo_store/notifications.h"
#include "commands/zelvo/zelvo_store/ownership.h"
#include "commands/zelvo/zelvo_store/queue.h"
#include "commands/zelvo/zelvo_store/restart.h"
#include "commands/zelvo/zelvo_store/timeline_page.h"
#include "commands/zelvo/zelvo_store/turns.h"
#include "commands/zelvo/zelvo_store/upkeep.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

// Returns the description of a file that a phone has requested by its handle. The description
// doesn't contain the file's path, because phones must not learn it.
zelvo_media::CodexMediaRef codex_media(const std::string& handle,
                                       const zelvo_codex::Projects& projects) {
    // The database path and the home folder must belong together, so both come from this one
    // lookup.
    const auto codex_home = codex::codex_dir();
    return zelvo_media::resolve_for_delivery(handle, projects, codex::state_db_path(codex_home),
                                             codex_home)
        .media;
}

}  // namespace

// The strings after each function name its arguments, in the order of its parameters and without
// the Store or App. For example, codex_media(handle, projects) is registered with "handle",
// "projects". If parameters are reordered, the names must move with them, or two arguments of the
// same type would be swapped unnoticed.
void add_commands(Commands& commands) {
    commands.in_order("zelvo_directory_threads", in_store(directory_threads), "phoneDeviceId");

    // Turns that phones have requested. The database calls them operations.
    commands.in_order("zelvo_accept_turn", in_store(accept_turn), "input");
    // The state matters to clean_up too: it keeps a thread while an operation is queued,
    // waiting_resource, running, waiting_approval or indeterminate, and needs at least one that
    // succeeded, failed or was cancelled before it deletes the thread.
    commands.in_order("zelvo_transition_operation", in_store(transition_operation), "input");
    commands.in_order("zelvo_claim_operation_for_run", in_store(claim_operation_for_run),
                      "operationId");
    commands.in_order("zelvo_dispatchable_operations", in_store(dispatchable_operations));
    commands.in_order("zelvo_recoverable_operations", in_store(recoverable_operations));
    commands.in_order("zelvo_find_operation_by_client", in_store(find_operation_by_client),
                      "deviceId", "clientOperationId");
    commands.in_order("zelvo_thread_execution_context", in_store(thread_execution_context),
                      "threadId");
    // A thread with a blocked barrier is kept by clean_up, however old it is.
    commands.in_order("zelvo_resume_thread_queue", in_store(resume_thread_queue), "threadId",
                      "blockerOperationId");
    // clean_up deletes a thread only while its owner is 'idle', so a thread that is never given
    // back stays in the database.
    commands.in_order("zelvo_transition_ownership", in_store(transition_ownership), "input");
    commands.in_order("zelvo_ownership", in_store(ownership), "threadId");

    commands.in_order("zelvo_append_timeline_event", in_store(append_timeline_event), "input");
    commands.in_order("zelvo_timeline_page", in_store(timeline_page), "input", "projects");
    commands.in_order("zelvo_timeline_event_for_operation", in_store(timeline_event_for_operation),
                      "operationId", "kind");

    // A pending approval also protects its thread from clean_up, so each one needs an end: a
    // decision or expiry.
    commands.in_order("zelvo_create_approval", in_store(create_approval), "input");
    commands.in_order("zelvo_resolve_approval", in_store(resolve_approval), "approvalId",
                      "decision");
    commands.in_order("zelvo_expire_approval", in_store(expire_approval), "approvalId");

    // clean_up deletes only notifications in the state 'delivered'. Those that were never
    // delivered stay, whatever their age, until something else removes them.
    commands.in_order("zelvo_notification_target", in_store(notification_target), "operationId");
    commands.in_order("zelvo_enqueue_notification", in_store(enqueue_notification), "input");
    commands.in_order("zelvo_claim_notifications", in_store(claim_notifications), "limit");
    commands.in_order("zelvo_complete_notification", in_store(complete_notification),
                      "notificationId");
    commands.in_order("zelvo_fail_notification", in_store(fail_notification), "notificationId");

    // Codex threads that the user started on this computer.
    commands.in_order("zelvo_codex_threads", in_store(unadopted_codex_threads), "projects");
    // In the background, because it reads a file that may be long.
    commands.in_background("zelvo_codex_thread_history", codex_thread_history, "codexThreadId",
                           "projects");
    // These three are registered without in_store, so the wrapper opens no store for them.
    commands.in_order("zelvo_codex_thread_running", codex_thread_running, "codexThreadId");
    commands.in_order("zelvo_running_codex_threads", running_codex_threads);
    commands.in_order("zelvo_codex_writer_state", codex_writer_state, "threadId", "codexThreadId");

    // Connecting threads in Korvel's database with threads in Codex.
    commands.in_order("zelvo_adopt_codex_thread", in_store(adopt_codex_thread), "input");
    commands.in_order("zelvo_release_adopted_codex_thread", in_store(release_adopted_codex_thread),
                      "threadId");
    // A thread can be added without a Codex thread, because codex_thread_id is optional in
    // NewThread.
    commands.in_order("zelvo_bind_codex_thread", in_store(bind_codex_thread), "threadId",
                      "codexThreadId");
    commands.in_order("zelvo_rebind_codex_thread_after_fork",
                      in_store(rebind_codex_thread_after_fork), "threadId", "codexThreadId");
    commands.in_order("zelvo_thread_for_codex_thread", in_store(thread_for_codex_thread),
                      "codexThreadId");

    // Files for phones.
    commands.in_order("zelvo_register_generated_artifact", register_generated_artifact, "input");
    commands.in_order("zelvo_list_artifacts", in_store(list_artifacts), "threadId", "operationId");
    commands.in_order("zelvo_artifact_by_id", in_store(artifact_by_id), "artifactId");
    commands.in_order("zelvo_codex_media", codex_media, "handle", "projects");

    commands.event(damaged_event);
    // In the background, because it checks the whole database, which takes a while.
    commands.in_background("zelvo_store_initialize", initialize);
    commands.in_order("zelvo_reconcile_after_restart", in_store(reconcile_after_restart));
    // initialize already does the same clean-up after its integrity check. This command repeats it
    // without that check.
    commands.in_order("zelvo_store_cleanup", clean_up);
    // Changes no rows: it counts them and runs SQLite's quick_check, which doesn't compare indexes
    // with their tables.
    commands.in_order("zelvo_diagnostics", diagnostics);
}

}  // namespace desktop_lib::commands::zelvo_store
