#pragma once

#include "commands/zelvo/zelvo_codex/threads.h"
#include "commands/zelvo/zelvo_store/store.h"

// Threads that the user has started in Codex on this computer. Phones list them beside the threads
// that were started on phones.
namespace desktop_lib::commands::zelvo_store {

// Returns the Codex threads of these projects, except those that phones already use, directly or in
// a fork. Phones get those from `directory_threads`.
std::vector<zelvo_codex::CodexThreadSummary> unadopted_codex_threads(
    const Store& store, const zelvo_codex::Projects& projects);

// Returns whether another program has the thread open. Takes either the thread's id in Codex
// (`codex_thread_id`) or its id in Korvel's database (`thread_id`).
zelvo_codex::CodexWriterState codex_writer_state(App& app,
                                                 const std::optional<std::string>& thread_id,
                                                 const std::optional<std::string>& codex_thread_id);

// An event in the history of a Codex thread. Its fields have the same names as those of a
// TimelineRecord, so that phones can show both kinds of events in the same way.
struct CodexHistoryItem {
    std::int64_t created_at = 0;
    std::string epoch = "codex";
    std::string kind;
    json::Value payload;
    std::int64_t seq = 0;
    std::string thread_id;

    static constexpr auto fields = std::tuple{
        json::required("createdAt", &CodexHistoryItem::created_at),
        json::required("epoch", &CodexHistoryItem::epoch),
        json::required("kind", &CodexHistoryItem::kind),
        json::required("payload", &CodexHistoryItem::payload),
        json::required("seq", &CodexHistoryItem::seq),
        json::required("threadId", &CodexHistoryItem::thread_id),
    };
};

struct CodexThreadHistory {
    std::string codex_thread_id;
    std::string project_id;
    std::string title;
    std::vector<CodexHistoryItem> events;
    bool truncated = false;

    static constexpr auto fields = std::tuple{
        json::required("codexThreadId", &CodexThreadHistory::codex_thread_id),
        json::required("projectId", &CodexThreadHistory::project_id),
        json::required("title", &CodexThreadHistory::title),
        json::required("events", &CodexThreadHistory::events),
        json::required("truncated", &CodexThreadHistory::truncated),
    };
};
// Returns the newest events of a Codex thread. Instead of pictures, the events contain handles,
// with which phones can request the pictures.
CodexThreadHistory codex_thread_history(const std::string& codex_thread_id,
                                        const zelvo_codex::Projects& projects);

// These two functions never throw. If Codex's data can't be read, no thread counts as running.
bool codex_thread_running(const std::string& codex_thread_id);
std::vector<zelvo_codex::RunningCodexThread> running_codex_threads();

}  // namespace desktop_lib::commands::zelvo_store
