#include "commands/zelvo/zelvo_store/operations.h"

#include "base/times.h"
#include "commands/zelvo/zelvo_store/queue.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

// An operation's DeliveryState and EffectState can only change to a value of the same or a higher
// rank. "delivered", "undelivered" and "indeterminate" have the same rank, so each of them can
// replace the others.
int rank(DeliveryState state) {
    return static_cast<int>(std::min(state, DeliveryState::delivered));
}
int rank(EffectState state) {
    return static_cast<int>(state);
}

// Returns whether the new state `to` has a lower rank than the stored state `from`. Also returns
// true if `from` is an unknown text, so that such a state is never replaced.
template <class E>
bool goes_back(const Stored<E>& from, const Stored<E>& to) {
    const auto known = from.value();
    return !known || rank(to.value().value()) < rank(*known);
}

bool is_unsuccessful_end(const Stored<OperationState>& state) {
    using enum OperationState;
    return state == failed || state == cancelled || state == indeterminate;
}

void check(const TransitionOperationInput& input) {
    check_id("operationId", input.operation_id);
    if (!input.delivery_state.value()) throw Failure("deliveryState 非法");
    if (!input.effect_state.value()) throw Failure("effectState 非法");
    if (!input.state.value()) throw Failure("operation state 非法");
}

bool is_followed_by_waiting_work(const Store& store, const std::string& operation_id) {
    return store.get<bool>(
        "检查终态后的同会话队列失败",
        "SELECT EXISTS(SELECT 1 FROM zelvo_operations later"
        " JOIN zelvo_operations current ON current.operation_id=?1"
        " WHERE later.thread_id=current.thread_id AND later.state IN ('queued', 'waiting_resource')"
        " AND later.accepted_seq > current.accepted_seq)",
        {operation_id});
}

}  // namespace

bool is_unfinished(const Stored<OperationState>& state) {
    using enum OperationState;
    return state == queued || state == waiting_resource || state == running ||
           state == waiting_approval;
}

OperationRecord get_operation(const Store& store, std::string_view step,
                              const std::string& operation_id) {
    static const auto sql =
        fmt::format("SELECT {} FROM zelvo_operations o WHERE o.operation_id=?1", operation_columns);
    return store.get<OperationRecord>(step, sql, {operation_id});
}

std::optional<OperationRecord> load_operation_by_client(const Store& store,
                                                        const std::string& device_id,
                                                        const std::string& client_operation_id) {
    static const auto sql = fmt::format(
        "SELECT {} FROM zelvo_operations o WHERE o.device_id=?1 AND o.client_operation_id=?2",
        operation_columns);
    return store.find<OperationRecord>("读取 Zelvo operation 失败", sql,
                                       {device_id, client_operation_id});
}

std::optional<OperationRecord> find_operation_by_client(const Store& store,
                                                        const std::string& device_id,
                                                        const std::string& client_operation_id) {
    check_id("deviceId", device_id);
    check_id("clientOperationId", client_operation_id);
    auto operation = load_operation_by_client(store, device_id, client_operation_id);
    if (operation) operation->duplicate = true;
    return operation;
}

std::vector<OperationRecord> recoverable_operations(const Store& store) {
    static const auto sql = fmt::format(
        "SELECT {} FROM zelvo_operations o WHERE o.state IN"
        " ('queued', 'waiting_resource', 'running', 'waiting_approval', 'indeterminate')"
        " ORDER BY o.created_at, o.thread_id, o.accepted_seq",
        operation_columns);
    return store.list<OperationRecord>(
        {"准备恢复 operation 查询失败", "读取恢复 operation 失败", "解码恢复 operation 失败"}, sql);
}

OperationRecord transition_operation(const Store& store, const TransitionOperationInput& input) {
    check(input);
    StoreTransaction transaction(store, "开始 operation 状态事务失败");
    const auto [delivery, effect, state] = store.get<Stored<DeliveryState>, Stored<EffectState>,
                                                     Stored<OperationState>>(
        "operation 不存在或读取失败",
        "SELECT delivery_state, effect_state, state FROM zelvo_operations WHERE operation_id=?1",
        {input.operation_id});
    if (goes_back(delivery, input.delivery_state)) {
        throw Failure("deliveryState 不允许倒退");
    }
    if (goes_back(effect, input.effect_state)) {
        throw Failure("effectState 不允许倒退");
    }
    if (!is_unfinished(state) && state != input.state) {
        throw Failure("终态 operation 不允许隐式重新排队或改写");
    }

    const auto now = times::now_ms();
    store.run("更新 operation 状态失败",
              "UPDATE zelvo_operations SET delivery_state=?2, effect_state=?3, state=?4,"
              " codex_turn_id=COALESCE(?5, codex_turn_id), updated_at=?6 WHERE operation_id=?1",
              {input.operation_id, input.delivery_state, input.effect_state, input.state,
               input.codex_turn_id, now});
    const auto operation = get_operation(store, "读取更新后的 operation 失败", input.operation_id);
    // If this operation may have stopped halfway, hold back the later operations in its thread,
    // because the user sent them without knowing about the failure.
    if (is_unsuccessful_end(input.state) && input.effect_state != EffectState::none &&
        is_followed_by_waiting_work(store, input.operation_id)) {
        set_queue_barrier(store, operation.thread_id, input.operation_id, now);
    }
    transaction.commit("提交 operation 状态失败");
    return operation;
}

ThreadExecutionContext thread_execution_context(const Store& store, const std::string& thread_id) {
    check_id("threadId", thread_id);
    auto [codex_thread_id, runtime_cwd, request_json] =
        store.get<std::optional<std::string>, std::string, std::string>(
            "读取 Zelvo 会话执行上下文失败",
            "SELECT t.codex_thread_id, t.runtime_cwd, o.request_json FROM zelvo_threads t"
            " JOIN zelvo_operations o ON o.thread_id=t.thread_id"
            " WHERE t.thread_id=?1 ORDER BY o.accepted_seq DESC LIMIT 1",
            {thread_id});
    const auto request = parse_stored("Zelvo 会话执行上下文已损坏", request_json);
    const auto* billing_scope_id = request["billingScopeId"].string();
    if (!billing_scope_id || billing_scope_id->empty()) {
        throw Failure("Zelvo 会话缺少 billingScopeId");
    }
    return {thread_id, std::move(codex_thread_id), std::move(runtime_cwd), *billing_scope_id};
}

}  // namespace desktop_lib::commands::zelvo_store
