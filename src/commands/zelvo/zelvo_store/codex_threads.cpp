#include "commands/zelvo/zelvo_store/codex_threads.h"

#include <set>

#include "base/text.h"
#include "commands/codex/home.h"
#include "commands/zelvo/projection/rollout.h"

namespace desktop_lib::commands::zelvo_store {

std::vector<zelvo_codex::CodexThreadSummary> unadopted_codex_threads(
    const Store& store, const zelvo_codex::Projects& projects) {
    auto threads = zelvo_codex::list_codex_threads(codex_state_db(), projects);
    if (threads.empty()) return threads;
    // Leave out Codex threads that phones already use, directly or in a fork. Phones get those from
    // Korvel's own list of threads, and would show them twice.
    const auto taken = store.list<std::string>(
        {"准备已接管会话查询失败", "读取已接管会话失败", "解码已接管会话失败"},
        "SELECT codex_thread_id FROM zelvo_threads WHERE codex_thread_id IS NOT NULL"
        " UNION SELECT forked_from_codex_thread_id FROM zelvo_threads"
        " WHERE forked_from_codex_thread_id IS NOT NULL");
    const std::set<std::string> held(taken.begin(), taken.end());
    std::erase_if(threads,
                  [&](const auto& thread) { return held.contains(thread.codex_thread_id); });
    return threads;
}

namespace {

std::string trimmed(const std::optional<std::string>& id) {
    return std::string(text::trim(id.value_or("")));
}

// Returns the id of the Codex thread that belongs to a thread in Korvel's database. If there is
// none, returns the id of the Codex thread from which the thread was forked.
std::optional<std::string> codex_thread_of(const Store& store, const std::string& thread_id) {
    try {
        return store.database()
            .first<std::optional<std::string>>(
                "SELECT coalesce(codex_thread_id, forked_from_codex_thread_id)"
                " FROM zelvo_threads WHERE thread_id=?1",
                {thread_id})
            .value_or(std::nullopt);
    } catch (const sqlite::Error&) {
        return {};
    }
}

}  // namespace

zelvo_codex::CodexWriterState codex_writer_state(
    App& app, const std::optional<std::string>& thread_id,
    const std::optional<std::string>& codex_thread_id) {
    std::optional<std::string> id = trimmed(codex_thread_id);
    if (id->empty()) {
        const auto zelvo_id = trimmed(thread_id);
        if (zelvo_id.empty()) return zelvo_codex::CodexWriterState::writable;
        id = with_store(app, [&](const Store& store) { return codex_thread_of(store, zelvo_id); });
        if (!id) return zelvo_codex::CodexWriterState::writable;
    }
    try {
        return zelvo_codex::codex_writer_state(codex::codex_dir(), codex_state_db(), *id);
    } catch (const Failure&) {
        return zelvo_codex::CodexWriterState::unknown;
    }
}

CodexThreadHistory codex_thread_history(const std::string& codex_thread_id,
                                        const zelvo_codex::Projects& projects) {
    const auto codex_home = codex::codex_dir();
    const auto scope = zelvo_codex::codex_thread_scope(codex_state_db(), projects, codex_thread_id);
    if (!scope) throw Failure("这条本机会话当前无法访问");
    auto projection = zelvo_codex::project_rollout(
        scope->rollout_path,
        zelvo_codex::MediaContext{codex_thread_id, std::string(text::trim(scope->cwd)), codex_home,
                                  zelvo_codex::MediaMode::register_handles});

    CodexThreadHistory history{codex_thread_id, scope->project_id, scope->title};
    history.truncated = projection.truncated;
    for (auto& event : projection.events) {
        history.events.push_back({
            .created_at = event.at_ms > 0 ? event.at_ms : scope->updated_at_ms,
            .kind = std::move(event.kind),
            .payload = std::move(event.payload),
            .seq = std::ssize(history.events) + 1,
            .thread_id = codex_thread_id,
        });
    }
    return history;
}

bool codex_thread_running(const std::string& codex_thread_id) {
    try {
        return zelvo_codex::codex_thread_running(codex_state_db(), codex_thread_id);
    } catch (const Failure&) {
        return false;
    }
}

std::vector<zelvo_codex::RunningCodexThread> running_codex_threads() {
    try {
        return zelvo_codex::running_codex_threads(codex_state_db());
    } catch (const Failure&) {
        return {};
    }
}

}  // namespace desktop_lib::commands::zelvo_store
