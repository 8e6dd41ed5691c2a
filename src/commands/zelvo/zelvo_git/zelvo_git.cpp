/*
 * Offers one command that shows the git state of a folder or, if the input names a branch,
 * switches to it or creates it. Each call first finds the folder from the thread or project, then
 * decides whether the page may change branches there, and only then reads or changes the
 * repository. Showing is possible without that permission, and the answer then carries the reason
 * why changing is blocked. A single lock covers all of these steps.
 */
#include "commands/zelvo/zelvo_git/zelvo_git.h"

#include "base/guarded.h"
#include "base/paths.h"
#include "commands/codex/home.h"
#include "commands/zelvo/zelvo_git/repository.h"
#include "commands/zelvo/zelvo_store/store.h"
#include "commands/zelvo/zelvo_workspace.h"

namespace desktop_lib::commands::zelvo_git {

using std::filesystem::path;

namespace {

// `branch` decides what the call does. Without it the state is only shown, and `create` and
// `expected_revision` are ignored.
struct GitInput {
    std::string project_id, project_path;
    std::optional<std::string> thread_id, codex_thread_id, branch;
    std::optional<bool> create;
    std::optional<std::string> expected_revision;

    static constexpr auto fields = std::tuple{
        json::required("projectId", &GitInput::project_id),
        json::required("projectPath", &GitInput::project_path),
        json::optional("threadId", &GitInput::thread_id),
        json::optional("codexThreadId", &GitInput::codex_thread_id),
        json::optional("branch", &GitInput::branch),
        json::optional("create", &GitInput::create),
        json::optional("expectedRevision", &GitInput::expected_revision),
    };
};

// Resolves links, so that `may_change` compares real locations.
path resolved(const path& folder) {
    try {
        return paths::canonical(folder);
    } catch (const Failure&) {
        throw Failure("git_directory_unavailable");
    }
}

struct Place {
    path folder;
    bool legacy = false;
};

// A Zelvo thread given directly is used as it is. A Codex thread is looked up in the store and
// gives nothing if no Zelvo thread is joined to it.
std::optional<std::string> zelvo_thread_of(App& app, const GitInput& input) {
    if (input.thread_id || !input.codex_thread_id) return input.thread_id;
    return zelvo_store::with_store(app, [&](const zelvo_store::Store& store) {
        return store.database().first<std::string>(
            "SELECT thread_id FROM zelvo_threads WHERE codex_thread_id=?1",
            {*input.codex_thread_id});
    });
}

// Returns the thread's working folder, or the project's folder if no thread is given.
Place place_of(App& app, const GitInput& input) {
    const auto thread_id = zelvo_thread_of(app, input);
    const zelvo_workspace::PrepareWorkspaceInput request{
        .thread_id = thread_id.value_or(""),
        .project_id = input.project_id,
        .project_path = input.project_path,
        .codex_thread_id = input.codex_thread_id,
    };
    if (thread_id) {
        const auto workspace = zelvo_workspace::existing_workspace(app, request);
        // Falling back to the project's folder here would show, or even switch, the branch of a
        // different folder.
        if (!workspace) throw Failure("git_thread_unavailable");
        return {workspace->runtime_cwd, workspace->kind == zelvo_workspace::managed_worktree};
    }
    // No Zelvo thread is joined to this Codex thread, so its folder is determined with Codex's own
    // state database.
    if (input.codex_thread_id) {
        return {zelvo_workspace::adopted_cwd(request, codex::state_db_path(codex::codex_dir()))};
    }
    return {resolved(input.project_path)};
}

// Returns whether the page may switch the branch. That changes files in the whole repository, so
// the user must have opened all of it as a project, not just one of its folders.
bool may_change(const Place& place, const std::string& project_path) {
    // Such a folder is a copy made for one thread, so a switch doesn't touch the project's files.
    if (place.legacy) return true;
    const auto top = top_level(place.folder);
    // If the repository is at /r and the project at /r/app, /r isn't inside /r/app, and the answer
    // is no. Without a repository the answer is yes: there is nothing to block, and a change then
    // fails with "git_not_repository".
    return !top || paths::is_inside(resolved(*top), resolved(project_path));
}

GitState show_or_change(App& app, const GitInput& input) {
    if (input.thread_id && input.codex_thread_id) throw Failure("git_invalid_scope");
    const bool has_thread = input.thread_id || input.codex_thread_id;
    // Answered with an empty state before any folder is looked up.
    if (!has_thread && input.project_id == "zelvo.scratch") return {};

    const auto place = place_of(app, input);
    const bool authorized = may_change(place, input.project_path);
    if (!input.branch) {
        auto current = state(place.folder, place.legacy);
        if (!authorized) {
            // Tells the user to authorize the whole repository folder on the computer before
            // switching or creating branches.
            current.change_blocked_reason = "请先在电脑端授权完整仓库目录，再切换或创建分支。";
        }
        return current;
    }
    if (!authorized) throw Failure("git_root_not_authorized");
    // Without a revision, nothing shows which state the user saw, so this is treated like an
    // outdated one.
    if (!input.expected_revision) throw Failure("git_state_changed");
    return change(place.folder, place.legacy,
                  {*input.branch, input.create.value_or(false), *input.expected_revision});
}

// Runs one call at a time, so that no branch changes while another call reads the state.
GitState zelvo_git(App& app, const GitInput& input) {
    // One lock serves all folders, because worktrees in different folders can share the same
    // branches.
    static Guarded<std::monostate> lock({}, "git_busy");
    return lock.with([&](auto&) { return show_or_change(app, input); });
}

}  // namespace

void add_commands(Commands& commands) {
    commands.in_background("zelvo_git", zelvo_git, "input");
}

}  // namespace desktop_lib::commands::zelvo_git
