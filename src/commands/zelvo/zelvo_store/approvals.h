#pragma once

#include "commands/zelvo/zelvo_store/states.h"
#include "commands/zelvo/zelvo_store/store.h"

// Questions that Codex asks while it works on a phone's message, such as whether it may run a
// command. Codex waits for the user's answer.
namespace desktop_lib::commands::zelvo_store {

struct ApprovalRecord {
    std::string approval_id;
    std::string operation_id;
    std::string thread_id;
    Stored<ApprovalState> state;
    json::Value request;
    json::Value decision;  // Null until the user has decided.
    std::int64_t expires_at = 0, created_at = 0, updated_at = 0;

    static constexpr auto fields = std::tuple{
        json::required("approvalId", &ApprovalRecord::approval_id),
        json::required("operationId", &ApprovalRecord::operation_id),
        json::required("threadId", &ApprovalRecord::thread_id),
        json::required("state", &ApprovalRecord::state),
        json::required("request", &ApprovalRecord::request),
        json::required("decision", &ApprovalRecord::decision),
        json::required("expiresAt", &ApprovalRecord::expires_at),
        json::required("createdAt", &ApprovalRecord::created_at),
        json::required("updatedAt", &ApprovalRecord::updated_at),
    };
};

struct CreateApprovalInput {
    std::string approval_id;
    std::string operation_id;
    json::Value request;
    std::int64_t expires_at = 0;

    static constexpr auto fields = std::tuple{
        json::required("approvalId", &CreateApprovalInput::approval_id),
        json::required("operationId", &CreateApprovalInput::operation_id),
        json::required("request", &CreateApprovalInput::request),
        json::required("expiresAt", &CreateApprovalInput::expires_at),
    };
};
ApprovalRecord create_approval(const Store& store, const CreateApprovalInput& input);

// Stores the user's decision, "approved" or "denied". Throws if the user has already decided
// otherwise, or if the question has expired.
ApprovalRecord resolve_approval(const Store& store, const std::string& approval_id,
                                const std::string& decision);

// Marks a pending question as expired, even before `expires_at`. Doesn't change a question that the
// user has already answered.
ApprovalRecord expire_approval(const Store& store, const std::string& approval_id);

}  // namespace desktop_lib::commands::zelvo_store
