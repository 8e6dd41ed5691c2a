#pragma once

#include "commands/zelvo/zelvo_codex/threads.h"
#include "commands/zelvo/zelvo_store/store.h"

// Which Codex thread a Zelvo thread works in.
namespace desktop_lib::commands::zelvo_store {

struct AdoptCodexThreadInput {
    std::string thread_id;  // the new thread's, chosen by the caller
    std::string codex_thread_id;
    std::string project_id;
    std::string workspace_id;
    // These count for a workspace that is new.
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
// Makes a conversation that was begun at this computer a Zelvo thread, with its history. Gives the
// thread's id: of one that is adopted already, the id that it has.
std::string adopt_codex_thread(const Store& store, const AdoptCodexThreadInput& input);

// Takes the adoption back, unless an operation has used the thread. Tells whether it did.
bool release_adopted_codex_thread(const Store& store, const std::string& thread_id);

// Says once where the thread works. Another Codex thread is refused later.
void bind_codex_thread(const Store& store, const std::string& thread_id,
                       const std::string& codex_thread_id);
// Moves the thread to a fork. The first thread of the chain stays known.
void rebind_codex_thread_after_fork(const Store& store, const std::string& thread_id,
                                    const std::string& codex_thread_id);

// The Zelvo thread that works in this Codex thread or was forked from it.
std::optional<std::string> thread_for_codex_thread(const Store& store,
                                                   const std::string& codex_thread_id);

}  // namespace desktop_lib::commands::zelvo_store
