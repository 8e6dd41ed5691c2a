/*
 * Decides in which folder a thread works. prepare_workspace first asks existing_workspace, because
 * a thread that is already in the store must keep its workspace, and a failed check there ends the
 * request instead of leading to a new one. For a new thread, chosen_folder picks the folder, and
 * the workspace's id is derived from it. The result is only returned: no workspace or thread row
 * is written here. Folders are compared by their real paths, so links can't make a folder seem to
 * lie inside the project.
 */
#include "commands/zelvo/zelvo_workspace.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/paths.h"
#include "base/text.h"
#include "commands/zelvo/zelvo_codex/threads.h"
#include "commands/zelvo/zelvo_scratch.h"
#include "commands/zelvo/zelvo_store/workspaces.h"

namespace desktop_lib::commands::zelvo_workspace {

using files::Path;
using zelvo_store::Workspace;

namespace {

// Used for stored threads and for adopted Codex threads, which must pass the same test.
constexpr auto outside_project = "会话工作目录不属于所选项目";

// Resolves links, and throws if the folder doesn't exist. Both sides of a path comparison must go
// through this, because one folder can have several spellings.
Path canonical_directory(const Path& folder) {
    Path found;
    try {
        found = paths::canonical(folder);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("项目文件夹无法访问：{}", failure.message()));
    }
    // Stands outside the `try`, so that this message isn't wrapped in the one about access.
    if (!files::is_folder(found)) throw Failure("所选项目不是文件夹");
    return found;
}

// ---- Copies of a repository

// The file "ownership.json" beside a copy of a repository. It says to which thread the copy
// belongs.
struct OwnershipManifest {
    std::uint32_t version = 0;
    std::string owner, ownership_token, workspace_id, thread_id, project_id, original_project_path,
        repo_root, repo_fingerprint, runtime_cwd, worktree_root, base_commit;
    std::uint64_t snapshot_files = 0, snapshot_bytes = 0;
    std::int64_t created_at = 0;

    // Every field must be present, or reading fails, even for those that validate_bound_workspace
    // doesn't compare, such as snapshotFiles and baseCommit.
    static constexpr auto fields = std::tuple{
        json::required("version", &OwnershipManifest::version),
        json::required("owner", &OwnershipManifest::owner),
        json::required("ownershipToken", &OwnershipManifest::ownership_token),
        json::required("workspaceId", &OwnershipManifest::workspace_id),
        json::required("threadId", &OwnershipManifest::thread_id),
        json::required("projectId", &OwnershipManifest::project_id),
        json::required("originalProjectPath", &OwnershipManifest::original_project_path),
        json::required("repoRoot", &OwnershipManifest::repo_root),
        json::required("repoFingerprint", &OwnershipManifest::repo_fingerprint),
        json::required("runtimeCwd", &OwnershipManifest::runtime_cwd),
        json::required("worktreeRoot", &OwnershipManifest::worktree_root),
        json::required("baseCommit", &OwnershipManifest::base_commit),
        json::required("snapshotFiles", &OwnershipManifest::snapshot_files),
        json::required("snapshotBytes", &OwnershipManifest::snapshot_bytes),
        json::required("createdAt", &OwnershipManifest::created_at),
    };
};

// Reading and parsing fail with different messages, so that a missing file can be told from a
// damaged one.
OwnershipManifest read_manifest(const Path& file) {
    std::string content;
    try {
        content = files::read(file);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("读取旧工作区凭据失败：{}", failure.message()));
    }
    try {
        return json::read<OwnershipManifest>(content);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("旧工作区凭据无效：{}", failure.message()));
    }
}

// Returns the first characters of the repository's fingerprint, which are part of the path of the
// thread's copy of the repository. Throws if the fingerprint isn't hexadecimal, because characters
// such as "../" could lead to another folder.
std::string checked_fingerprint(const Workspace& workspace) {
    // Part of the layout on disk: with another length, existing copies would no longer be found.
    constexpr std::size_t used = 24;
    if (!workspace.repo_fingerprint) throw Failure("旧工作区缺少仓库标识");
    const auto& fingerprint = *workspace.repo_fingerprint;
    // Takes an unsigned char because std::isxdigit is undefined for negative values, which a plain
    // char can have.
    const auto is_digit = [](unsigned char character) { return std::isxdigit(character) != 0; };
    // The whole fingerprint is checked, not just the part that is used. Without the length check,
    // substr would quietly return a shorter folder name.
    if (fingerprint.size() < used || !std::ranges::all_of(fingerprint, is_digit)) {
        throw Failure("旧工作区标识无效");
    }
    return fingerprint.substr(0, used);
}

// Confirms that a stored copy of a repository really is this thread's. The store, the request and
// the manifest on disk must all agree.
void validate_bound_workspace(const Path& zelvo_folder, const PrepareWorkspaceInput& input,
                              const Workspace& workspace, const Path& project, const Path& cwd) {
    // The path is built from the store and the request, never from the manifest, which is what is
    // being tested. Hashing turns any thread id into a plain folder name of 24 hexadecimal digits.
    const auto folder = zelvo_folder / "worktrees" / checked_fingerprint(workspace) /
                        crypto::sha256_hex(input.thread_id).substr(0, 24);
    const auto manifest = read_manifest(folder / "ownership.json");
    // The plain comparisons come first, so folders are looked up only if these match. A folder
    // that is gone throws its own message from canonical_directory instead of making this false.
    // The fingerprint can be dereferenced because checked_fingerprint has already thrown if there
    // is none.
    const bool belongs_together = manifest.version == 1 && manifest.owner == "korvel.zelvo" &&
                                  manifest.workspace_id == workspace.id &&
                                  manifest.thread_id == input.thread_id &&
                                  manifest.project_id == input.project_id &&
                                  manifest.repo_fingerprint == *workspace.repo_fingerprint &&
                                  canonical_directory(manifest.original_project_path) == project &&
                                  canonical_directory(manifest.runtime_cwd) == cwd &&
                                  paths::is_inside(cwd, canonical_directory(folder / "tree"));
    if (!belongs_together) throw Failure("旧工作区与会话不匹配，已保留原文件并停止操作");
}

Path zelvo_folder_of(const App& app) {
    return app.folders().data / "zelvo";
}

// ---- New workspaces

Path chosen_folder(const PrepareWorkspaceInput& input) {
    // A Codex thread comes first, even if `scratch` is set too, because it already has a folder of
    // its own.
    if (input.codex_thread_id) return adopted_cwd(input, zelvo_store::codex_state_db());
    if (input.scratch) {
        const std::string root(text::trim(input.project_path));
        return zelvo_scratch::resolve_scratch_cwd(root, input.thread_id);
    }
    // Not checked yet: prepare_workspace resolves the result, whichever way it was chosen.
    return input.project_path;
}

PreparedWorkspace prepare_workspace(App& app, const PrepareWorkspaceInput& input) {
    if (auto workspace = existing_workspace(app, input)) return *workspace;

    const auto folder = chosen_folder(input);
    zelvo_store::check_id("threadId", input.thread_id);
    zelvo_store::check_id("projectId", input.project_id);
    const auto root = paths::text_of(canonical_directory(folder));
    // The id depends only on the project and the real path, so links to a folder lead to the same
    // workspace.
    const auto digest = crypto::sha256_hex(input.project_id + '\0' + root);
    // The zero character in the digest separates its parts. Without it, project "p" with "/a/b"
    // and project "p/a" with "/b" would both give "p/a/b". Threads of one project in the same
    // folder get the same id, so put_workspace keeps a single row for them. The id uses 24 of the
    // digest's 64 digits, and the manifest path uses all of them.
    return {
        .workspace_id = "zelvo-local-" + digest.substr(0, 24),
        .project_id = input.project_id,
        .kind = "shared_local",
        .root_ref = root,
        .runtime_cwd = root,
        .manifest_path = paths::text_of(zelvo_folder_of(app) / "local" / digest),
    };
}

}  // namespace

std::optional<PreparedWorkspace> existing_workspace(App& app, const PrepareWorkspaceInput& input) {
    const auto bound = zelvo_store::with_store(app, [&](const zelvo_store::Store& store) {
        return zelvo_store::workspace_for_thread(store, input.thread_id, input.project_id);
    });
    // Nothing means that the thread is new, which isn't an error.
    if (!bound) return {};

    const auto& [workspace, runtime_cwd] = *bound;
    // Both folders must still exist. If one was deleted, this throws, and the thread isn't moved
    // elsewhere.
    const auto project = canonical_directory(input.project_path);
    const auto cwd = canonical_directory(runtime_cwd);
    // A managed copy lies under "worktrees" in the app's data folder, so being inside the project
    // can't be the test for it. Its manifest is checked instead.
    if (workspace.kind == managed_worktree) {
        validate_bound_workspace(zelvo_folder_of(app), input, workspace, project, cwd);
    } else if (!paths::is_inside(cwd, project)) {
        throw Failure(outside_project);
    }
    // Returns runtime_cwd as it was stored. The resolved path served only for the checks.
    return PreparedWorkspace{
        .workspace_id = workspace.id,
        .project_id = workspace.project_id,
        .kind = workspace.kind,
        .root_ref = workspace.root_ref,
        .repo_fingerprint = workspace.repo_fingerprint,
        .runtime_cwd = runtime_cwd,
    };
}

// Finds the folder of a Codex thread in Codex's own database. Only the requested project is passed
// on, so the thread is looked up for that project alone.
Path adopted_cwd(const PrepareWorkspaceInput& input, const Path& state_db) {
    // chosen_folder calls this only with an id, but other callers may not have checked.
    if (!input.codex_thread_id) throw Failure("缺少会话标识");
    const auto scope = zelvo_codex::codex_thread_scope(
        state_db, {{.id = input.project_id, .path = input.project_path}}, *input.codex_thread_id);
    if (!scope) throw Failure("这条本机会话当前无法访问");

    auto cwd = canonical_directory(scope->cwd);
    // Check the real path too, because a link in the project may lead out of it.
    if (!paths::is_inside(cwd, canonical_directory(input.project_path))) {
        throw Failure(outside_project);
    }
    return cwd;
}

// The only way to reach prepare_workspace from outside, because it is in the unnamed namespace.
void add_commands(Commands& commands) {
    commands.in_background("zelvo_prepare_workspace", prepare_workspace, "input");
}

}  // namespace desktop_lib::commands::zelvo_workspace
