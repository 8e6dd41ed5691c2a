#pragma once

#include "commands/zelvo/zelvo_store/operations.h"

// The list of threads that a phone shows.
namespace desktop_lib::commands::zelvo_store {

struct DirectoryOperation {
    std::string client_operation_id;
    std::int64_t created_at = 0;
    Stored<DeliveryState> delivery_state;
    std::string device_id;
    Stored<EffectState> effect_state;
    std::string operation_id;
    std::string project_id;
    std::string prompt;
    Stored<OperationState> state;
    std::string thread_id;
    std::int64_t updated_at = 0;

    static constexpr auto fields = std::tuple{
        json::required("clientOperationId", &DirectoryOperation::client_operation_id),
        json::required("createdAt", &DirectoryOperation::created_at),
        json::required("deliveryState", &DirectoryOperation::delivery_state),
        json::required("deviceId", &DirectoryOperation::device_id),
        json::required("effectState", &DirectoryOperation::effect_state),
        json::required("operationId", &DirectoryOperation::operation_id),
        json::required("projectId", &DirectoryOperation::project_id),
        json::required("prompt", &DirectoryOperation::prompt),
        json::required("state", &DirectoryOperation::state),
        json::required("threadId", &DirectoryOperation::thread_id),
        json::required("updatedAt", &DirectoryOperation::updated_at),
    };
};

struct DirectoryApproval {
    std::string approval_id;
    std::int64_t expires_at = 0;
    std::string operation_id;
    Stored<ApprovalState> state;
    std::string summary;
    std::string thread_id;
    std::int64_t updated_at = 0;

    static constexpr auto fields = std::tuple{
        json::required("approvalId", &DirectoryApproval::approval_id),
        json::required("expiresAt", &DirectoryApproval::expires_at),
        json::required("operationId", &DirectoryApproval::operation_id),
        json::required("state", &DirectoryApproval::state),
        json::required("summary", &DirectoryApproval::summary),
        json::required("threadId", &DirectoryApproval::thread_id),
        json::required("updatedAt", &DirectoryApproval::updated_at),
    };
};

struct DirectoryThread {
    std::optional<std::int64_t> archived_at;
    std::string epoch;
    std::string id;
    std::int64_t last_seq = 0;
    std::optional<DirectoryOperation> latest_operation;
    std::string opaque_thread_token;
    Stored<ThreadOwner> owner;
    std::int64_t owner_generation = 0;
    std::optional<std::string> owner_reason_code;
    std::vector<DirectoryApproval> pending_approvals;  // the oldest first
    std::string project_id;
    std::optional<std::string> queue_blocked_by_operation_id;
    Stored<OperationState> state;
    std::string title;
    std::int64_t updated_at = 0;

    static constexpr auto fields = std::tuple{
        json::left_out("archivedAt", &DirectoryThread::archived_at),
        json::required("epoch", &DirectoryThread::epoch),
        json::required("id", &DirectoryThread::id),
        json::required("lastSeq", &DirectoryThread::last_seq),
        json::optional("latestOperation", &DirectoryThread::latest_operation),
        json::required("opaqueThreadToken", &DirectoryThread::opaque_thread_token),
        json::required("owner", &DirectoryThread::owner),
        json::required("ownerGeneration", &DirectoryThread::owner_generation),
        json::left_out("ownerReasonCode", &DirectoryThread::owner_reason_code),
        json::required("pendingApprovals", &DirectoryThread::pending_approvals),
        json::required("projectId", &DirectoryThread::project_id),
        json::left_out("queueBlockedByOperationId",
                       &DirectoryThread::queue_blocked_by_operation_id),
        json::required("state", &DirectoryThread::state),
        json::required("title", &DirectoryThread::title),
        json::required("updatedAt", &DirectoryThread::updated_at),
    };
};

// Returns the 500 threads that changed last. Each contains the token that stands for the thread in
// notifications to this phone.
std::vector<DirectoryThread> directory_threads(const Store& store,
                                               const std::string& phone_device_id);

}  // namespace desktop_lib::commands::zelvo_store
