#include "commands/zelvo/zelvo_store/zelvo_store.h"

#include "commands/zelvo/zelvo_store/approvals.h"
#include "commands/zelvo/zelvo_store/notifications.h"
#include "commands/zelvo/zelvo_store/ownership.h"
#include "commands/zelvo/zelvo_store/queue.h"
#include "commands/zelvo/zelvo_store/restart.h"
#include "commands/zelvo/zelvo_store/timeline_page.h"
#include "commands/zelvo/zelvo_store/turns.h"
#include "commands/zelvo/zelvo_store/upkeep.h"

namespace desktop_lib::commands::zelvo_store {

void add_commands(Commands& commands) {
    // Turns and operations.
    commands.on_main_thread("zelvo_accept_turn", in_store(accept_turn), "input");
    commands.on_main_thread("zelvo_transition_operation", in_store(transition_operation), "input");
    commands.on_main_thread("zelvo_claim_operation_for_run", in_store(claim_operation_for_run),
                            "operationId");
    commands.on_main_thread("zelvo_dispatchable_operations", in_store(dispatchable_operations));
    commands.on_main_thread("zelvo_recoverable_operations", in_store(recoverable_operations));
    commands.on_main_thread("zelvo_find_operation_by_client", in_store(find_operation_by_client),
                            "deviceId", "clientOperationId");
    commands.on_main_thread("zelvo_thread_execution_context", in_store(thread_execution_context),
                            "threadId");
    commands.on_main_thread("zelvo_resume_thread_queue", in_store(resume_thread_queue), "threadId",
                            "blockerOperationId");
    commands.on_main_thread("zelvo_transition_ownership", in_store(transition_ownership), "input");
    commands.on_main_thread("zelvo_ownership", in_store(ownership), "threadId");

    commands.on_main_thread("zelvo_append_timeline_event", in_store(append_timeline_event),
                            "input");
    commands.on_main_thread("zelvo_timeline_page", in_store(timeline_page), "input", "projects");
    commands.on_main_thread("zelvo_timeline_event_for_operation",
                            in_store(timeline_event_for_operation), "operationId", "kind");

    commands.on_main_thread("zelvo_create_approval", in_store(create_approval), "input");
    commands.on_main_thread("zelvo_resolve_approval", in_store(resolve_approval), "approvalId",
                            "decision");
    commands.on_main_thread("zelvo_expire_approval", in_store(expire_approval), "approvalId");

    commands.on_main_thread("zelvo_notification_target", in_store(notification_target),
                            "operationId");
    commands.on_main_thread("zelvo_enqueue_notification", in_store(enqueue_notification), "input");
    commands.on_main_thread("zelvo_claim_notifications", in_store(claim_notifications), "limit");
    commands.on_main_thread("zelvo_complete_notification", in_store(complete_notification),
                            "notificationId");
    commands.on_main_thread("zelvo_fail_notification", in_store(fail_notification),
                            "notificationId");

    commands.on_main_thread("zelvo_store_initialize", initialize);
    commands.on_main_thread("zelvo_reconcile_after_restart", in_store(reconcile_after_restart));
    commands.on_main_thread("zelvo_store_cleanup", clean_up);
    commands.on_main_thread("zelvo_diagnostics", diagnostics);
}

}  // namespace desktop_lib::commands::zelvo_store
