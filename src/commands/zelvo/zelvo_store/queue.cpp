#include "commands/zelvo/zelvo_store/queue.h"

#include "base/text.h"
#include "base/times.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

std::optional<std::string> trimmed(const json::Value& value) {
    const auto text = value.string() ? text::trim(*value.string()) : "";
    return text.empty() ? std::nullopt : std::optional<std::string>(text);
}

std::string required_text(const json::Value& request, std::string_view key) {
    if (!trimmed(request[key])) throw Failure(fmt::format("operation request 缺少 {}", key));
    return *request[key].string();
}

void read_request(const std::string& text, DispatchableOperation& operation) {
    const auto request = parse_stored("operation request 已损坏", text);
    operation.prompt = required_text(request, "prompt");
    operation.artifact_ids = json::strings_in(request["artifactIds"]);
    operation.attachment_paths = json::strings_in(request["attachmentPaths"]);
    operation.model = trimmed(request["model"]);
    operation.effort = trimmed(request["effort"]);
    operation.billing_scope_id = required_text(request, "billingScopeId");
}

}  // namespace

void set_queue_barrier(const Store& store, const std::string& thread_id,
                       const std::string& blocker_operation_id, std::int64_t now_ms) {
    const auto watermark = store.get<std::int64_t>(
        "读取同会话队列水位失败",
        "SELECT COALESCE(MAX(accepted_seq), 0) FROM zelvo_operations WHERE thread_id=?1",
        {thread_id});
    store.run("设置同会话队列屏障失败",
              "INSERT INTO zelvo_queue_barriers"
              "(thread_id, blocker_operation_id, state, blocked_until_seq, updated_at)"
              " VALUES (?1, ?2, 'blocked', ?3, ?4) ON CONFLICT(thread_id) DO UPDATE SET"
              " blocker_operation_id=excluded.blocker_operation_id, state='blocked',"
              " blocked_until_seq=excluded.blocked_until_seq, updated_at=excluded.updated_at",
              {thread_id, blocker_operation_id, watermark, now_ms});
}

std::vector<SupersededOperation> superseded_operations_under_barrier(
    const Store& store, const std::string& thread_id, const std::string& operation_id) {
    return store.list<SupersededOperation>(
        {"准备被顶掉排队项查询失败", "读取被顶掉排队项失败", "解码被顶掉排队项失败"},
        "SELECT o.operation_id, o.effect_state FROM zelvo_operations o"
        " JOIN zelvo_queue_barriers b ON b.thread_id=o.thread_id"
        " WHERE o.thread_id=?1 AND o.operation_id<>?2"
        " AND o.state IN ('queued', 'waiting_resource')"
        " AND b.state='blocked' AND o.accepted_seq <= b.blocked_until_seq"
        " ORDER BY o.accepted_seq",
        {thread_id, operation_id});
}

std::vector<DispatchableOperation> dispatchable_operations(const Store& store) {
    static const auto sql = fmt::format(
        "SELECT {}, t.codex_thread_id, t.runtime_cwd, t.workspace_id, w.project_id,"
        " o.request_json"
        " FROM zelvo_operations o JOIN zelvo_threads t ON t.thread_id=o.thread_id"
        " JOIN zelvo_workspaces w ON w.workspace_id=t.workspace_id"
        " WHERE o.state IN ('queued', 'waiting_resource') AND NOT EXISTS ("
        "SELECT 1 FROM zelvo_queue_barriers barrier WHERE barrier.thread_id=o.thread_id"
        " AND barrier.state='blocked' AND o.accepted_seq <= barrier.blocked_until_seq)"
        " ORDER BY o.created_at, o.thread_id, o.accepted_seq",
        operation_columns);
    std::vector<DispatchableOperation> operations;
    store.each(
        {"准备可调度 operation 查询失败", "读取可调度 operation 失败", "解码可调度 operation 失败"},
        sql, {}, [&](const sqlite::Row& row) {
            DispatchableOperation operation{read_row<OperationRecord>(row)};
            int column = std::tuple_size_v<decltype(OperationRecord::fields)>;
            operation.codex_thread_id = row.get<std::optional<std::string>>(column++);
            operation.runtime_cwd = row.get<std::string>(column++);
            operation.workspace_id = row.get<std::string>(column++);
            operation.project_id = row.get<std::string>(column++);
            read_request(row.get<std::string>(column), operation);
            operations.push_back(std::move(operation));
        });
    return operations;
}

std::optional<OperationRecord> claim_operation_for_run(const Store& store,
                                                       const std::string& operation_id) {
    check_id("operationId", operation_id);
    const auto claimed = store.run(
        "认领 operation 失败",
        "UPDATE zelvo_operations SET state='running', delivery_state='accepted', updated_at=?2"
        " WHERE operation_id=?1 AND state IN ('queued', 'waiting_resource')",
        {operation_id, times::now_ms()});
    if (claimed == 0) return std::nullopt;
    return get_operation(store, "读取认领后的 operation 失败", operation_id);
}

void resume_thread_queue(const Store& store, const std::string& thread_id,
                         const std::string& blocker_operation_id) {
    check_id("threadId", thread_id);
    check_id("blockerOperationId", blocker_operation_id);
    StoreTransaction transaction(store, "开始继续同会话队列事务失败");
    const auto resumed =
        store.run("解除同会话队列暂停失败",
                  "UPDATE zelvo_queue_barriers SET state='resumed', updated_at=?3"
                  " WHERE thread_id=?1 AND blocker_operation_id=?2 AND state='blocked'",
                  {thread_id, blocker_operation_id, times::now_ms()});
    if (resumed == 0) {
        const auto barrier = store.find<std::string, std::string>(
            "读取同会话队列屏障失败",
            "SELECT blocker_operation_id, state FROM zelvo_queue_barriers WHERE thread_id=?1",
            {thread_id});
        if (!barrier) throw Failure("此会话没有需要继续的后续任务");
        if (*barrier != std::tuple(blocker_operation_id, "resumed")) {
            throw Failure("会话阻塞状态已经变化，请先同步最新状态");
        }
    }
    transaction.commit("提交继续同会话队列失败");
}

}  // namespace desktop_lib::commands::zelvo_store
