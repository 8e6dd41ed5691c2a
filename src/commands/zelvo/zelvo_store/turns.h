#pragma once

#include "commands/zelvo/zelvo_store/operations.h"

// Accepts turns. A turn is one message that the user sends to a thread, usually from a phone.
namespace desktop_lib::commands::zelvo_store {

struct AcceptTurnInput {
    std::string client_operation_id;
    std::string device_id;
    std::string thread_id;
    // The values up to `runtime_cwd` describe the thread and its workspace. They are stored only if
    // the thread or the workspace is new.
    std::optional<std::string> codex_thread_id;
    std::string project_id;
    std::string workspace_id;
    std::string workspace_kind;
    std::string root_ref;
    std::optional<std::string> repo_fingerprint;
    std::string runtime_cwd;
    std::string billing_scope_id;
    std::string prompt;
    std::vector<std::string> artifact_ids, attachment_paths;
    std::optional<std::string> model, effort;

    static constexpr auto fields = std::tuple{
        json::required("clientOperationId", &AcceptTurnInput::client_operation_id),
        json::required("deviceId", &AcceptTurnInput::device_id),
        json::required("threadId", &AcceptTurnInput::thread_id),
        json::optional("codexThreadId", &AcceptTurnInput::codex_thread_id),
        json::required("projectId", &AcceptTurnInput::project_id),
        json::required("workspaceId", &AcceptTurnInput::workspace_id),
        json::required("workspaceKind", &AcceptTurnInput::workspace_kind),
        json::required("rootRef", &AcceptTurnInput::root_ref),
        json::optional("repoFingerprint", &AcceptTurnInput::repo_fingerprint),
        json::required("runtimeCwd", &AcceptTurnInput::runtime_cwd),
        json::required("billingScopeId", &AcceptTurnInput::billing_scope_id),
        json::required("prompt", &AcceptTurnInput::prompt),
        json::defaulted("artifactIds", &AcceptTurnInput::artifact_ids),
        json::defaulted("attachmentPaths", &AcceptTurnInput::attachment_paths),
        json::defaulted("model", &AcceptTurnInput::model),
        json::defaulted("effort", &AcceptTurnInput::effort),
    };
};

// Stores a new turn, and returns the operation that will run it. If the device has already sent
// this turn, returns the existing operation and changes nothing. That happens because a device
// sends a turn again if it gets no response.
//
// Also cancels the thread's held-back turns, because the new turn replaces them. These are turns
// that were waiting when an earlier turn failed (see queue.h).
OperationRecord accept_turn(const Store& store, const AcceptTurnInput& input);

}  // namespace desktop_lib::commands::zelvo_store
