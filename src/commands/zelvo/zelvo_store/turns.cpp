#include "commands/zelvo/zelvo_store/turns.h"

#include "base/crypto.h"
#include "base/text.h"
#include "base/times.h"
#include "commands/zelvo/zelvo_store/queue.h"
#include "commands/zelvo/zelvo_store/timeline.h"
#include "commands/zelvo/zelvo_store/workspaces.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

constexpr std::size_t most_prompt_bytes = 1'000'000;

void check(const AcceptTurnInput& input) {
    check_id("clientOperationId", input.client_operation_id);
    check_id("deviceId", input.device_id);
    check_id("threadId", input.thread_id);
    check_id("projectId", input.project_id);
    check_id("workspaceId", input.workspace_id);
    check_id("rootRef", input.root_ref);
    check_id("runtimeCwd", input.runtime_cwd);
    check_id("billingScopeId", input.billing_scope_id);
    check_workspace_kind(input.workspace_kind);
    if (text::trim(input.prompt).empty() || input.prompt.size() > most_prompt_bytes) {
        throw Failure("prompt 为空或超过本机安全上限");
    }
}

void put_thread(const Store& store, const AcceptTurnInput& input, std::int64_t now) {
    const auto workspace = store.find<std::string>(
        "读取 thread workspace 失败", "SELECT workspace_id FROM zelvo_threads WHERE thread_id=?1",
        {input.thread_id});
    if (workspace == input.workspace_id) return;
    if (workspace) throw Failure("该 thread 已绑定另一工作区，必须先完成显式 Handoff");
    add_thread(store, "登记 Zelvo thread 失败",
               {input.thread_id, input.codex_thread_id, input.workspace_id, input.runtime_cwd},
               now);
}

void add_operation(const Store& store, const AcceptTurnInput& input,
                   const std::string& operation_id, std::int64_t now) {
    const auto accepted_seq = store.get<std::int64_t>(
        "分配 Zelvo operation 接收序号失败",
        "SELECT COALESCE(MAX(accepted_seq), 0) + 1 FROM zelvo_operations WHERE thread_id=?1",
        {input.thread_id});
    const auto request = json::write(json::Object{
        {"artifactIds", json::encode(input.artifact_ids)},
        {"attachmentPaths", json::encode(input.attachment_paths)},
        {"billingScopeId", input.billing_scope_id},
        {"effort", json::encode(input.effort)},
        {"model", json::encode(input.model)},
        {"prompt", input.prompt},
    });
    store.run("写入 Zelvo operation 失败",
              "INSERT INTO zelvo_operations (operation_id, client_operation_id, device_id,"
              " thread_id, kind, request_json, delivery_state, effect_state, state,"
              " codex_turn_id, accepted_seq, created_at, updated_at) VALUES"
              " (?1, ?2, ?3, ?4, 'turn.submit', ?5, 'accepted', 'none', 'queued',"
              " NULL, ?6, ?7, ?7)",
              {operation_id, input.client_operation_id, input.device_id, input.thread_id, request,
               accepted_seq, now});
}

void cancel_held_work(const Store& store, const std::string& thread_id,
                      const std::string& operation_id, TimelineEnd& timeline, std::int64_t now) {
    const auto held = superseded_operations_under_barrier(store, thread_id, operation_id);
    for (const auto& superseded : held) {
        const auto cancelled =
            store.run("取消被顶掉的排队项失败",
                      "UPDATE zelvo_operations SET state='cancelled', updated_at=?2"
                      " WHERE operation_id=?1 AND state IN ('queued', 'waiting_resource')",
                      {superseded.operation_id, now});
        if (cancelled != 1) throw Failure("取消被顶掉的排队项时状态发生变化");
        const json::Object payload = {
            {"beforeEffect", superseded.effect_state == EffectState::none},
            {"reasonCode", "superseded_by_new_turn"}};
        timeline.add("写入被顶掉排队项 timeline 失败", superseded.operation_id,
                     "operation.cancelled", payload, now);
    }
    if (held.empty()) return;
    store.run("解除同会话队列屏障失败",
              "UPDATE zelvo_queue_barriers SET state='resumed', updated_at=?2 WHERE thread_id=?1",
              {thread_id, now});
}

}  // namespace

OperationRecord accept_turn(const Store& store, const AcceptTurnInput& input) {
    check(input);
    StoreTransaction transaction(store, "开始接受 turn 事务失败");
    if (auto known = load_operation_by_client(store, input.device_id, input.client_operation_id)) {
        known->duplicate = true;
        transaction.commit("结束幂等读取事务失败");
        return *known;
    }

    const auto now = times::now_ms();
    const auto operation_id = crypto::new_uuid();
    put_workspace(store, "登记 Zelvo workspace 失败",
                  {input.workspace_id, input.project_id, input.workspace_kind, input.root_ref,
                   input.repo_fingerprint},
                  now);
    put_thread(store, input, now);
    add_operation(store, input, operation_id, now);

    TimelineEnd timeline(store, "读取新 turn timeline cursor 失败", input.thread_id);
    cancel_held_work(store, input.thread_id, operation_id, timeline, now);
    const json::Object message = {{"artifactIds", json::encode(input.artifact_ids)},
                                  {"attachmentCount", input.attachment_paths.size()},
                                  {"clientOperationId", input.client_operation_id},
                                  {"text", input.prompt}};
    timeline.add("写入用户消息 timeline 失败", operation_id, "user.message", message, now);
    if (!timeline.advance("推进用户消息 timeline cursor 失败", "queued")) {
        throw Failure("接受 turn 时 timeline cursor 发生并发变化");
    }
    auto operation = get_operation(store, "operation 写入后无法读回", operation_id);
    transaction.commit("提交接受 turn 事务失败");
    return operation;
}

}  // namespace desktop_lib::commands::zelvo_store
