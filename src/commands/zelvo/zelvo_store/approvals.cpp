/*
 * Stores approval requests and moves each from pending to approved, denied or expired. Each public
 * function checks its input, opens a transaction, changes the row and reads it back, so callers
 * get the stored record. The updates apply only to pending rows, which makes the first outcome
 * final. Expiry is not driven by a timer here: a request stays pending until a late decision or a
 * call of `expire_approval` marks it.
 */
#include "commands/zelvo/zelvo_store/approvals.h"

#include "base/times.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

constexpr std::int64_t longest_wait_ms = 24 * 60 * 60 * 1000;

// These words also serve as states: `resolve_approval` writes the decision into the `state` column
// unchanged. A new decision would therefore need a matching `ApprovalState`.
bool is_decision(std::string_view text) {
    return text == "approved" || text == "denied";
}

json::Value parse_request(const std::string& text) {
    auto request = json::parse(text);
    if (!request.object()) throw Failure("审批 request_payload 必须是 JSON 对象");
    return request;
}

// NULL in the database becomes a JSON null, which means undecided. Any other text must hold a
// known decision, such as {"decision":"approved"}.
json::Value parse_decision(const std::optional<std::string>& text) {
    if (!text) return nullptr;
    auto decision = json::parse(*text);
    const auto* made = decision["decision"].string();
    if (!made || !is_decision(*made)) throw Failure("审批 decision_payload 非法");
    return decision;
}

ApprovalRecord get_approval(const Store& store, std::string_view step,
                            const std::string& approval_id) {
    using Text = std::string;
    // The names on the left, the types and the selected columns must keep the same order. The join
    // supplies the thread's id, which the approvals table doesn't store.
    const auto [id, operation, thread, state, request, decision, expires_at, created_at,
                updated_at] = store.get<Text, Text, Text, Text, Text, std::optional<Text>,
                                        std::int64_t, std::int64_t, std::int64_t>(
        step,
        "SELECT a.approval_id, a.operation_id, o.thread_id, a.state, a.request_payload,"
        " a.decision_payload, a.expires_at, a.created_at, a.updated_at FROM zelvo_approvals a"
        " JOIN zelvo_operations o ON o.operation_id=a.operation_id WHERE a.approval_id=?1",
        {approval_id});
    // The stored JSON is parsed under the same step as the query, so that unreadable payloads
    // count as a failure of that step.
    return attempt(step, [&]() -> ApprovalRecord {
        return {id,
                operation,
                thread,
                state,
                parse_request(request),
                parse_decision(decision),
                expires_at,
                created_at,
                updated_at};
    });
}

void expire(const Store& store, const std::string& approval_id, std::int64_t now) {
    store.run("标记审批过期失败",
              "UPDATE zelvo_approvals SET state='expired', updated_at=?2"
              " WHERE approval_id=?1 AND state='pending'",
              {approval_id, now});
}

}  // namespace

ApprovalRecord create_approval(const Store& store, const CreateApprovalInput& input) {
    check_id("approvalId", input.approval_id);
    check_id("operationId", input.operation_id);
    if (!input.request.object()) throw Failure("审批请求必须是对象");
    const auto now = times::now_ms();
    // With `now` at 1000, the accepted times run from 1001 to 86401000. The lower limit matches
    // `resolve_approval`, which treats a request as expired once its time is reached.
    if (input.expires_at <= now || input.expires_at > now + longest_wait_ms) {
        throw Failure("审批过期时间非法");
    }

    StoreTransaction transaction(store, "开始审批事务失败");
    const auto state = store.get<Stored<OperationState>>(
        "审批对应 operation 不存在", "SELECT state FROM zelvo_operations WHERE operation_id=?1",
        {input.operation_id});
    // Only an operation that is still in progress can wait for an answer. Another request may
    // already be waiting, so `waiting_approval` is accepted too.
    if (state != OperationState::running && state != OperationState::waiting_approval) {
        throw Failure("operation 当前状态不允许创建审批");
    }
    store.run("持久化审批请求失败",
              "INSERT INTO zelvo_approvals (approval_id, operation_id, state, request_payload,"
              " decision_payload, expires_at, created_at, updated_at)"
              " VALUES (?1, ?2, 'pending', ?3, NULL, ?4, ?5, ?5)",
              {input.approval_id, input.operation_id,
               json::write(input.request, json::Keys::sorted), input.expires_at, now});
    auto approval = get_approval(store, "读取审批请求失败", input.approval_id);
    transaction.commit("提交审批请求失败");
    return approval;
}

ApprovalRecord resolve_approval(const Store& store, const std::string& approval_id,
                                const std::string& decision) {
    check_id("approvalId", approval_id);
    if (!is_decision(decision)) throw Failure("审批决定非法");

    StoreTransaction transaction(store, "开始处理审批事务失败");
    auto approval = get_approval(store, "审批请求不存在", approval_id);
    // This must come before the test for pending, or repeating the same decision would fail. A
    // repeat succeeds even after `expires_at`, because the answer is already stored.
    if (approval.state == decision) {
        transaction.commit("结束审批幂等事务失败");
        return approval;
    }
    if (approval.state != ApprovalState::pending) throw Failure("审批已经处理或过期");

    const auto now = times::now_ms();
    if (approval.expires_at <= now) {
        expire(store, approval_id, now);
        // Commit before throwing, so that the expired state is kept although the caller gets a
        // failure.
        transaction.commit("提交审批过期失败");
        throw Failure("审批已经过期");
    }
    store.run("保存审批决定失败",
              "UPDATE zelvo_approvals SET state=?2, decision_payload=?3, updated_at=?4"
              " WHERE approval_id=?1 AND state='pending'",
              {approval_id, decision, json::write(json::Object{{"decision", decision}}), now});
    approval = get_approval(store, "读取审批决定失败", approval_id);
    transaction.commit("提交审批决定失败");
    return approval;
}

ApprovalRecord expire_approval(const Store& store, const std::string& approval_id) {
    check_id("approvalId", approval_id);
    StoreTransaction transaction(store, "开始审批过期事务失败");
    // The update changes nothing if the request is no longer pending. The record read next then
    // shows the earlier outcome, so callers should look at its state.
    expire(store, approval_id, times::now_ms());
    auto approval = get_approval(store, "读取过期审批失败", approval_id);
    transaction.commit("提交审批过期失败");
    return approval;
}

}  // namespace desktop_lib::commands::zelvo_store
