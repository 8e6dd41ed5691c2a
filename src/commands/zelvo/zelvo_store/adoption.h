#pragma once

#include "commands/zelvo/zelvo_codex/threads.h"
#include "commands/zelvo/zelvo_store/store.h"

// For each thread that phones use, Korvel's database stores the id of the Codex thread that
// contains the conversation. These functions set and find that id.
namespace desktop_lib::commands::zelvo_store {

struct AdoptCodexThreadInput {
    std::string thread_id;  // The new thread's id in Korvel's database, chosen by the caller.
    std::string codex_thread_id;
    std::string project_id;
    std::string workspace_id;
    // The next three values are used only if the workspace is new.
    std::string workspace_kind;
    std::string root_ref;
    std::optional<std::string> repo_fingerprint;
    std::string runtime_cwd;
    zelvo_codex::Projects projects;

    static constexpr auto fields = std::tuple{
        json::required("threadId", &AdoptCodexThreadInput::thread_id),
        json::required("codexThreadId", &AdoptCodexThreadInput::codex_thread_id),
        json::required("projectId", &AdoptCodexThreadInput::project_id),
        json::required("workspaceId", &AdoptCodexThreadInput::workspace_id),
        json::required("workspaceKind", &AdoptCodexThreadInput::workspace_kind),
        json::required("rootRef", &AdoptCodexThreadInput::root_ref),
        json::optional("repoFingerprint", &AdoptCodexThreadInput::repo_fingerprint),
        json::required("runtimeCwd", &AdoptCodexThreadInput::runtime_cwd),
        json::required("projects", &AdoptCodexThreadInput::projects),
    };
};
// Adds a Codex thread that was started on this computer to Korvel's database, with its history, so
// that phones can continue it. Returns the thread's id in that database, also if the thread was
// added earlier.
std::string adopt_codex_thread(const Store& store, const AdoptCodexThreadInput& input);

// Removes a thread that `adopt_codex_thread` has added to Korvel's database, unless a phone has
// already sent a message to the thread. Returns whether the thread was removed.
bool release_adopted_codex_thread(const Store& store, const std::string& thread_id);

// Stores which Codex thread belongs to a thread in Korvel's database. Throws if another Codex
// thread is already stored.
void bind_codex_thread(const Store& store, const std::string& thread_id,
                       const std::string& codex_thread_id);
// Stores that a thread in Korvel's database continues in a fork of its Codex thread.
// `thread_for_codex_thread` still accepts the id of the original Codex thread, even after several
// forks.
void rebind_codex_thread_after_fork(const Store& store, const std::string& thread_id,
                                    const std::string& codex_thread_id);

// Returns the id of the thread in Korvel's database that continues this Codex thread or a fork of
// it.
std::optional<std::string> thread_for_codex_thread(const Store& store,
                                                   const std::string& codex_thread_id);

}  // namespace desktop_lib::commands::zelvo_store
