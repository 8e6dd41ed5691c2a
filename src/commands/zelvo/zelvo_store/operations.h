#pragma once

#include "commands/zelvo/zelvo_store/states.h"
#include "commands/zelvo/zelvo_store/store.h"

// Operations: the turns that phones have requested, and the state of each turn.
namespace desktop_lib::commands::zelvo_store {

// Returns whether the operation is waiting or running.
bool is_unfinished(const Stored<OperationState>& state);

struct OperationRecord {
    std::string operation_id;
    std::string client_operation_id;  // Chosen by the device.
    std::string device_id;
    std::string thread_id;
    Stored<DeliveryState> delivery_state;
    Stored<EffectState> effect_state;
    Stored<OperationState> state;
    std::optional<std::string> codex_turn_id;
    std::int64_t created_at = 0, updated_at = 0;
    // Whether the operation already existed before the call that returns it.
    bool duplicate = false;

    static constexpr auto fields = std::tuple{
        json::required("operationId", &OperationRecord::operation_id),
        json::required("clientOperationId", &OperationRecord::client_operation_id),
        json::required("deviceId", &OperationRecord::device_id),
        json::required("threadId", &OperationRecord::thread_id),
        json::required("deliveryState", &OperationRecord::delivery_state),
        json::required("effectState", &OperationRecord::effect_state),
        json::required("state", &OperationRecord::state),
        json::optional("codexTurnId", &OperationRecord::codex_turn_id),
        json::required("createdAt", &OperationRecord::created_at),
        json::required("updatedAt", &OperationRecord::updated_at),
        json::required("duplicate", &OperationRecord::duplicate),
    };
};

// The columns for an OperationRecord, in queries that call the table `o`. The 0 is for `duplicate`.
inline constexpr std::string_view operation_columns =
    "o.operation_id, o.client_operation_id, o.device_id, o.thread_id, o.delivery_state, "
    "o.effect_state, o.state, o.codex_turn_id, o.created_at, o.updated_at, 0";

OperationRecord get_operation(const Store& store, std::string_view step,
                              const std::string& operation_id);
std::optional<OperationRecord> load_operation_by_client(const Store& store,
                                                        const std::string& device_id,
                                                        const std::string& client_operation_id);

// ---- Commands

std::optional<OperationRecord> find_operation_by_client(const Store& store,
                                                        const std::string& device_id,
                                                        const std::string& client_operation_id);

// Returns all operations that haven't ended, and those whose outcome is unknown.
std::vector<OperationRecord> recoverable_operations(const Store& store);

struct TransitionOperationInput {
    std::string operation_id;
    Stored<DeliveryState> delivery_state;
    Stored<EffectState> effect_state;
    Stored<OperationState> state;
    std::optional<std::string> codex_turn_id;  // If absent, the stored id stays.

    static constexpr auto fields = std::tuple{
        json::required("operationId", &TransitionOperationInput::operation_id),
        json::required("deliveryState", &TransitionOperationInput::delivery_state),
        json::required("effectState", &TransitionOperationInput::effect_state),
        json::required("state", &TransitionOperationInput::state),
        json::optional("codexTurnId", &TransitionOperationInput::codex_turn_id),
    };
};
// Stores the operation's new states. Throws if the delivery or the effect would go back to an
// earlier state, or if the operation has already ended with a different result.
OperationRecord transition_operation(const Store& store, const TransitionOperationInput& input);

struct ThreadExecutionContext {
    std::string thread_id;
    std::optional<std::string> codex_thread_id;
    std::string runtime_cwd;
    std::string billing_scope_id;  // Of the thread's latest turn.

    static constexpr auto fields = std::tuple{
        json::required("threadId", &ThreadExecutionContext::thread_id),
        json::optional("codexThreadId", &ThreadExecutionContext::codex_thread_id),
        json::required("runtimeCwd", &ThreadExecutionContext::runtime_cwd),
        json::required("billingScopeId", &ThreadExecutionContext::billing_scope_id),
    };
};
// Returns what is needed to run the thread's next turn.
ThreadExecutionContext thread_execution_context(const Store& store, const std::string& thread_id);

}  // namespace desktop_lib::commands::zelvo_store
