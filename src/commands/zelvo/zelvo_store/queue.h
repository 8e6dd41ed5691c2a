#pragma once

#include "commands/zelvo/zelvo_store/operations.h"

// Decides which operations may run. An operation is a turn that a phone has requested.
//
// If an operation fails and may have changed something, its thread gets a barrier. The barrier
// holds back the operations that were sent before the user could know about the failure. Later
// operations may run.
namespace desktop_lib::commands::zelvo_store {

// Holds back all waiting operations that the thread has accepted so far. Call this only within a
// `StoreTransaction`.
void set_queue_barrier(const Store& store, const std::string& thread_id,
                       const std::string& blocker_operation_id, std::int64_t now_ms);

struct SupersededOperation {
    std::string operation_id;
    Stored<EffectState> effect_state;

    static constexpr auto fields = std::tuple{
        json::required("operationId", &SupersededOperation::operation_id),
        json::required("effectState", &SupersededOperation::effect_state),
    };
};
// Returns the waiting operations that the thread's barrier holds back, except for `operation_id`.
std::vector<SupersededOperation> superseded_operations_under_barrier(
    const Store& store, const std::string& thread_id, const std::string& operation_id);

// ---- Commands

// An operation that may start, with everything that is needed to run it.
struct DispatchableOperation : OperationRecord {
    std::string prompt;
    std::vector<std::string> artifact_ids, attachment_paths;
    std::optional<std::string> model, effort;
    std::optional<std::string> codex_thread_id;
    std::string runtime_cwd;
    std::string workspace_id, project_id;
    std::string billing_scope_id;

    static constexpr auto fields = std::tuple_cat(
        OperationRecord::fields,
        std::tuple{
            json::required("prompt", &DispatchableOperation::prompt),
            json::required("artifactIds", &DispatchableOperation::artifact_ids),
            json::required("attachmentPaths", &DispatchableOperation::attachment_paths),
            json::optional("model", &DispatchableOperation::model),
            json::optional("effort", &DispatchableOperation::effort),
            json::optional("codexThreadId", &DispatchableOperation::codex_thread_id),
            json::required("runtimeCwd", &DispatchableOperation::runtime_cwd),
            json::required("workspaceId", &DispatchableOperation::workspace_id),
            json::required("billingScopeId", &DispatchableOperation::billing_scope_id),
            json::required("projectId", &DispatchableOperation::project_id),
        });
};
std::vector<DispatchableOperation> dispatchable_operations(const Store& store);

// Marks the operation as running: the caller has to run it. Returns nothing if it is already
// running or has ended.
std::optional<OperationRecord> claim_operation_for_run(const Store& store,
                                                       const std::string& operation_id);

// Removes the thread's barrier, so that the held operations can run. Throws if another operation
// has caused the barrier.
void resume_thread_queue(const Store& store, const std::string& thread_id,
                         const std::string& blocker_operation_id);

}  // namespace desktop_lib::commands::zelvo_store
