/*
 * Links threads in Korvel's database to Codex threads. Adoption checks the input, reads the
 * history from Codex's own files, and then stores the workspace, the thread and its events in one
 * transaction. Binding and rebinding change the link of an existing thread, and both read the
 * current link inside their transaction before they write. The link lives in two columns of
 * `zelvo_threads`: the current Codex id and the id from before the first fork.
 */
#include "commands/zelvo/zelvo_store/adoption.h"

#include "base/text.h"
#include "base/times.h"
#include "commands/codex/home.h"
#include "commands/zelvo/projection/rollout.h"
#include "commands/zelvo/zelvo_store/timeline.h"
#include "commands/zelvo/zelvo_store/workspaces.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

void check(const AdoptCodexThreadInput& input) {
    check_id("threadId", input.thread_id);
    check_id("codexThreadId", input.codex_thread_id);
    check_id("projectId", input.project_id);
    check_id("workspaceId", input.workspace_id);
    check_id("rootRef", input.root_ref);
    check_id("runtimeCwd", input.runtime_cwd);
    check_workspace_kind(input.workspace_kind);
}

// Returns the thread's history as timeline events. Call this before opening a transaction, because
// reading the history may take long.
std::vector<zelvo_codex::ProjectedEvent> history_of(const AdoptCodexThreadInput& input,
                                                    const zelvo_codex::Path& codex_home) {
    // The project is derived from Codex's records and the given projects. The comparison below
    // keeps a caller from filing the thread under a different project than the one it was found
    // in.
    const auto scope = zelvo_codex::codex_thread_scope(codex::state_db_path(codex_home),
                                                       input.projects, input.codex_thread_id);
    if (!scope) throw Failure("这条本机会话当前无法访问");
    if (scope->project_id != input.project_id) throw Failure("这条本机会话不属于所选项目");
    return zelvo_codex::project_rollout(
               scope->rollout_path,
               zelvo_codex::MediaContext{input.codex_thread_id, std::string(text::trim(scope->cwd)),
                                         codex_home, zelvo_codex::MediaMode::local_paths})
        .events;
}

// Expects to run inside the caller's transaction, so that the thread and its history are stored
// together.
void add_history(const Store& store, const std::string& thread_id,
                 const std::vector<zelvo_codex::ProjectedEvent>& history, std::int64_t now) {
    if (history.empty()) return;
    constexpr auto advancing = "推进接管会话 timeline cursor 失败";
    TimelineEnd timeline(store, advancing, thread_id);
    for (const auto& event : history) {
        // An event without a usable time, such as one with `at_ms` 0, gets the time of the
        // adoption.
        timeline.add("导入本机会话历史失败", {}, event.kind, event.payload,
                     event.at_ms > 0 ? event.at_ms : now);
    }
    // The cursor moves once, after the last event, and not for each event.
    timeline.advance(advancing);
}

// Returns the thread's id in Codex, or nothing if the thread doesn't exist in Codex yet.
std::optional<std::string> bound_codex_thread(const Store& store, const std::string& thread_id) {
    // The outer optional is empty if there is no such row, the inner one if the row exists but its
    // column is NULL. Only the first case is an error.
    const auto thread = store.find<std::optional<std::string>>(
        "读取 Codex thread 绑定失败",
        "SELECT codex_thread_id FROM zelvo_threads WHERE thread_id=?1", {thread_id});
    if (!thread) throw Failure("Zelvo thread 不存在");
    return *thread;
}

}  // namespace

std::string adopt_codex_thread(const Store& store, const AdoptCodexThreadInput& input) {
    const auto codex_home = codex::codex_dir();
    check(input);
    const auto history = history_of(input, codex_home);

    StoreTransaction transaction(store, "开始接管本机会话事务失败");
    // This lookup is inside the transaction, so that no other adoption can come between it and the
    // inserts. If the Codex thread is already adopted, the caller's new `thread_id` goes unused
    // and the stored id is returned.
    if (const auto adopted =
            store.find<std::string>("查询已接管本机会话失败",
                                    "SELECT thread_id FROM zelvo_threads WHERE codex_thread_id=?1",
                                    {input.codex_thread_id})) {
        transaction.commit("结束接管幂等读取事务失败");
        return *adopted;
    }
    const auto now = times::now_ms();
    // The thread's row names the workspace, and the events name the thread, so the rows are stored
    // in this order. All share one `now`.
    put_workspace(store, "登记接管 workspace 失败",
                  {input.workspace_id, input.project_id, input.workspace_kind, input.root_ref,
                   input.repo_fingerprint},
                  now);
    add_thread(store, "登记接管 Zelvo thread 失败",
               {input.thread_id, input.codex_thread_id, input.workspace_id, input.runtime_cwd},
               now);
    add_history(store, input.thread_id, history, now);
    transaction.commit("提交接管本机会话事务失败");
    return input.thread_id;
}

bool release_adopted_codex_thread(const Store& store, const std::string& thread_id) {
    check_id("threadId", thread_id);
    // The conditions are part of the DELETE, so no operation can be added between the test and the
    // removal. The result is false if the id is unknown, if the thread has no Codex id, or if an
    // operation exists.
    return store.run("撤销本机会话接管失败",
                     "DELETE FROM zelvo_threads WHERE thread_id=?1 AND codex_thread_id IS NOT NULL"
                     " AND NOT EXISTS (SELECT 1 FROM zelvo_operations o WHERE o.thread_id=?1)",
                     {thread_id}) > 0;
}

void bind_codex_thread(const Store& store, const std::string& thread_id,
                       const std::string& codex_thread_id) {
    check_id("threadId", thread_id);
    check_id("codexThreadId", codex_thread_id);
    StoreTransaction transaction(store, "开始绑定 Codex thread 事务失败");
    const auto bound = bound_codex_thread(store, thread_id);
    // Binding the same id again is allowed and changes nothing, not even `updated_at`, so a caller
    // can repeat the call.
    if (bound && *bound != codex_thread_id) {
        throw Failure("该 Zelvo thread 已绑定另一个 Codex thread，禁止静默 fork");
    }
    if (!bound) {
        store.run("绑定 Codex thread 失败",
                  "UPDATE zelvo_threads SET codex_thread_id=?2, updated_at=?3 WHERE thread_id=?1",
                  {thread_id, codex_thread_id, newest_thread_time(store)});
    }
    transaction.commit("提交 Codex thread 绑定失败");
}

void rebind_codex_thread_after_fork(const Store& store, const std::string& thread_id,
                                    const std::string& codex_thread_id) {
    check_id("threadId", thread_id);
    check_id("codexThreadId", codex_thread_id);
    StoreTransaction transaction(store, "开始改绑 Codex thread 事务失败");
    const auto bound = bound_codex_thread(store, thread_id);
    // `coalesce` keeps the first original. If a thread goes from A to B and then to C, the first
    // call stores B with origin A, and the second stores C, still with origin A. If no Codex id
    // was bound before, the origin stays NULL.
    store.run("改绑 Codex thread 失败",
              "UPDATE zelvo_threads SET codex_thread_id=?2,"
              " forked_from_codex_thread_id=coalesce(forked_from_codex_thread_id, ?3),"
              " updated_at=?4 WHERE thread_id=?1",
              {thread_id, codex_thread_id, bound, newest_thread_time(store)});
    transaction.commit("提交 Codex thread 改绑失败");
}

std::optional<std::string> thread_for_codex_thread(const Store& store,
                                                   const std::string& codex_thread_id) {
    check_id("codexThreadId", codex_thread_id);
    // The second condition finds a forked thread by its original id. Without it, a forked
    // conversation would seem unknown to a caller that has only the old id.
    return store.find<std::string>("查询已接管本机会话失败",
                                   "SELECT thread_id FROM zelvo_threads"
                                   " WHERE codex_thread_id=?1 OR forked_from_codex_thread_id=?1"
                                   " LIMIT 1",
                                   {codex_thread_id});
}

}  // namespace desktop_lib::commands::zelvo_store
