#pragma once

#include "commands/zelvo/zelvo_codex/threads.h"
#include "commands/zelvo/zelvo_store/store.h"

// Connects Zelvo threads with the Codex threads in which they work.
namespace desktop_lib::commands::zelvo_store {

struct AdoptCodexThreadInput {
    std::string thread_id;  // For the new Zelvo thread, chosen by the caller.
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
// Turns a Codex thread that was started on this computer into a Zelvo thread with its history.
// Returns the Zelvo thread's id, also if it already existed.
std::string adopt_codex_thread(const Store& store, const AdoptCodexThreadInput& input);

// Deletes a Zelvo thread that `adopt_codex_thread` has made, unless the thread has operations.
// Returns whether it was deleted.
bool release_adopted_codex_thread(const Store& store, const std::string& thread_id);

// Sets the Codex thread in which the Zelvo thread works. Throws if the Zelvo thread already works
// in another Codex thread.
void bind_codex_thread(const Store& store, const std::string& thread_id,
                       const std::string& codex_thread_id);
// Moves the Zelvo thread to a fork of its Codex thread. `thread_for_codex_thread` still finds it by
// the original Codex thread, even after several forks.
void rebind_codex_thread_after_fork(const Store& store, const std::string& thread_id,
                                    const std::string& codex_thread_id);

// Returns the Zelvo thread that works in this Codex thread or in a fork of it.
std::optional<std::string> thread_for_codex_thread(const Store& store,
                                                   const std::string& codex_thread_id);

}  // namespace desktop_lib::commands::zelvo_store
