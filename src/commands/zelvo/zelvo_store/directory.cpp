#include "commands/zelvo/zelvo_store/directory.h"

#include <set>

#include "base/text.h"
#include "commands/zelvo/zelvo_codex/threads.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

// After a failed turn, the thread's queue of waiting turns may be blocked. Report this only while
// turns are waiting. Otherwise, phones would show the queue as blocked forever.
constexpr auto threads_sql =
    "SELECT t.thread_id, w.project_id, t.owner, t.owner_generation, t.owner_reason_code, t.epoch,"
    " t.last_seq, t.updated_at,"
    " o.operation_id, o.client_operation_id, o.device_id, o.request_json, o.delivery_state,"
    " o.effect_state, o.state, o.created_at, o.updated_at,"
    " CASE WHEN barrier.state='blocked' AND EXISTS ("
    "  SELECT 1 FROM zelvo_operations blocked WHERE blocked.thread_id=t.thread_id"
    "  AND blocked.state IN ('queued', 'waiting_resource')"
    "  AND blocked.accepted_seq <= barrier.blocked_until_seq"
    " ) THEN barrier.blocker_operation_id END,"
    " first.request_json, t.codex_thread_id, t.forked_from_codex_thread_id"
    " FROM zelvo_threads t"
    " JOIN zelvo_workspaces w ON w.workspace_id=t.workspace_id"
    " LEFT JOIN zelvo_queue_barriers barrier ON barrier.thread_id=t.thread_id"
    " LEFT JOIN zelvo_operations o ON o.operation_id=("
    "  SELECT latest.operation_id FROM zelvo_operations latest WHERE latest.thread_id=t.thread_id"
    "  ORDER BY latest.accepted_seq DESC LIMIT 1)"
    " LEFT JOIN zelvo_operations first ON first.operation_id=("
    "  SELECT earliest.operation_id FROM zelvo_operations earliest"
    "  WHERE earliest.thread_id=t.thread_id ORDER BY earliest.accepted_seq ASC LIMIT 1)"
    " ORDER BY t.updated_at DESC, t.thread_id LIMIT 500";

using Text = std::optional<std::string>;

struct ThreadRow {
    DirectoryThread thread;
    Text latest_request, first_request;  // JSON
    Text codex_thread_id, forked_from;
};

ThreadRow read_thread(const sqlite::Row& row) {
    const auto text = [&](int column) { return row.get<std::string>(column); };
    const auto optional_text = [&](int column) { return row.get<Text>(column); };
    const auto number = [&](int column) { return row.get<std::int64_t>(column); };
    ThreadRow result{
        .thread = {.epoch = text(5),
                   .id = text(0),
                   .last_seq = number(6),
                   .owner = text(2),
                   .owner_generation = number(3),
                   .owner_reason_code = optional_text(4),
                   .project_id = text(1),
                   .queue_blocked_by_operation_id = optional_text(17),
                   .state = OperationState::succeeded,
                   .updated_at = number(7)},
        .latest_request = optional_text(11),
        .first_request = optional_text(18),
        .codex_thread_id = optional_text(19),
        .forked_from = optional_text(20),
    };
    auto& thread = result.thread;
    if (const auto operation_id = optional_text(8)) {
        thread.latest_operation = DirectoryOperation{.client_operation_id = text(9),
                                                     .created_at = number(15),
                                                     .delivery_state = text(12),
                                                     .device_id = text(10),
                                                     .effect_state = text(13),
                                                     .operation_id = *operation_id,
                                                     .project_id = thread.project_id,
                                                     .state = text(14),
                                                     .thread_id = thread.id,
                                                     .updated_at = number(16)};
        thread.state = thread.latest_operation->state;
    }
    return result;
}

// Adds to each thread the token that stands for the thread in notifications to this phone. Uses a
// single transaction for all threads, because each transaction waits for the disk.
void add_thread_tokens(const Store& store, const std::string& phone_device_id,
                       std::vector<ThreadRow>& rows) {
    constexpr auto step = "创建不透明会话令牌失败";
    StoreTransaction transaction(store, step);
    for (auto& [thread, latest, first, codex, forked] : rows) {
        thread.opaque_thread_token = thread_token(store, phone_device_id, thread.id);
    }
    transaction.commit(step);
}

std::string prompt_of(const std::string& request) {
    const auto document = parse_stored("会话目录 operation request 已损坏", request);
    const auto* prompt = document["prompt"].string();
    if (!prompt) throw Failure("会话目录 operation 缺少 prompt");
    return *prompt;
}

// Reads the approvals of all threads at once, because the database has no index for finding the
// approvals of one thread.
void add_pending_approvals(const Store& store, std::vector<ThreadRow>& rows) {
    std::map<std::string_view, DirectoryThread*> threads;
    for (auto& row : rows) threads[row.thread.id] = &row.thread;
    store.each({"准备待审批目录失败", "读取待审批目录失败", "解码待审批目录失败"},
               "SELECT o.thread_id, a.approval_id, a.operation_id, a.state, a.request_payload,"
               " a.expires_at, a.updated_at FROM zelvo_approvals a"
               " JOIN zelvo_operations o ON o.operation_id=a.operation_id"
               " WHERE a.state='pending' ORDER BY a.created_at",
               {}, [&](const sqlite::Row& row) {
                   const auto thread = threads.find(row.get<std::string>(0));
                   if (thread == threads.end()) return;
                   const auto payload = row.get<std::string>(4);
                   const auto request = parse_stored("待审批 request 已损坏", payload);
                   const auto* summary = request["summary"].string();
                   thread->second->pending_approvals.push_back(
                       {.approval_id = row.get<std::string>(1),
                        .expires_at = row.get<std::int64_t>(5),
                        .operation_id = row.get<std::string>(2),
                        .state = row.get<std::string>(3),
                        .summary = summary ? *summary : "当前工具请求确认操作",
                        .thread_id = thread->second->id,
                        .updated_at = row.get<std::int64_t>(6)});
               });
}

// ---- Facts from Codex's database

zelvo_codex::CodexThreadFactsFound facts_of(const std::vector<ThreadRow>& rows) {
    std::set<std::string> ids;
    for (const auto& row : rows) {
        for (const auto& id : {row.codex_thread_id, row.forked_from}) {
            if (id && !text::trim(*id).empty()) ids.insert(*id);
        }
    }
    try {
        return zelvo_codex::codex_thread_facts(codex_state_db(), {ids.begin(), ids.end()});
    } catch (const Failure&) {
        return {};  // Codex's home folder is unknown, so there are no facts.
    }
}

const zelvo_codex::CodexThreadFacts* facts_of(const zelvo_codex::CodexThreadFactsFound& codex,
                                              const Text& id) {
    const auto found = id ? codex.by_id.find(*id) : codex.by_id.end();
    return found == codex.by_id.end() ? nullptr : &found->second;
}

// Returns when the thread was archived. A thread that is missing in Codex's database counts as
// archived too, because Codex can't continue it. Returns nothing while the thread has unfinished
// work.
std::optional<std::int64_t> archived_at(const ThreadRow& row,
                                        const zelvo_codex::CodexThreadFactsFound& codex) {
    if (!row.codex_thread_id || is_unfinished(row.thread.state)) return {};
    if (const auto* facts = facts_of(codex, row.codex_thread_id)) return facts->archived_at_ms;
    return codex.complete ? std::optional(row.thread.updated_at) : std::nullopt;
}

std::string title_of(const ThreadRow& row, const zelvo_codex::CodexThreadFactsFound& codex) {
    for (const auto& id : {row.codex_thread_id, row.forked_from}) {
        const auto* facts = facts_of(codex, id);
        if (facts && !facts->title.empty()) return facts->title;
    }
    const auto first = json::try_parse(row.first_request.value_or("")).value_or(nullptr);
    if (const auto* prompt = first["prompt"].string()) return *prompt;
    const auto& latest = row.thread.latest_operation;
    return latest ? latest->prompt : "未命名会话";
}

}  // namespace

std::vector<DirectoryThread> directory_threads(const Store& store,
                                               const std::string& phone_device_id) {
    check_id("phoneDeviceId", phone_device_id);
    std::vector<ThreadRow> rows;
    store.each({"准备 Zelvo 会话目录失败", "读取 Zelvo 会话目录失败", "解码 Zelvo 会话目录失败"},
               threads_sql, {}, [&](const sqlite::Row& row) { rows.push_back(read_thread(row)); });
    const auto codex = facts_of(rows);
    add_thread_tokens(store, phone_device_id, rows);
    for (auto& row : rows) {
        auto& latest = row.thread.latest_operation;
        if (latest) latest->prompt = prompt_of(*row.latest_request);
    }
    add_pending_approvals(store, rows);

    std::vector<DirectoryThread> threads;
    for (auto& row : rows) {
        auto& thread = row.thread;
        thread.archived_at = archived_at(row, codex);
        thread.title = title_of(row, codex);
        threads.push_back(std::move(thread));
    }
    return threads;
}

}  // namespace desktop_lib::commands::zelvo_store
