/*
 * Reads and changes a repository's branches by running the git program and judging its exit status
 * and output. `state` gathers its answer from several git commands and finishes with a hash over
 * the result. `change` reads that state first, compares its hash with the one the caller saw,
 * switches the branch, and reads the state again to return it. Nothing is remembered between
 * calls, and nothing here keeps two overlapping calls apart.
 */
#include "commands/zelvo/zelvo_git/repository.h"

#include "base/crypto.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/text.h"

namespace desktop_lib::commands::zelvo_git {

using std::filesystem::path;

// ---- Running git

namespace {

// A git that runs but fails comes back as a normal result, for the caller to judge by its exit
// status. Only a SystemFailure from running it is turned into a Failure here.
process::Result git(const path& folder, std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), {"-C", folder});
    process::Command command{.program = "git", .arguments = std::move(arguments)};
    // Git's messages must be in English, because we search them for the cause of a failure.
    command.environment["LC_ALL"] = "C";
    // Unset these variables. If Korvel was started by a git hook, they would lead git to the
    // repository of that hook.
    for (const auto* variable : {"GIT_DIR", "GIT_WORK_TREE", "GIT_INDEX_FILE", "GIT_COMMON_DIR"}) {
        command.environment[variable] = std::nullopt;
    }
    // Give git as much time as it needs. Switching branches may take minutes in a large repository,
    // and if git were ended in the middle, only some of the files would be changed.
    constexpr auto time_limit = std::chrono::hours(24 * 365);
    constexpr std::size_t output_limit = 64 << 20;
    try {
        return process::run(command, time_limit, output_limit);
    } catch (const SystemFailure& failure) {
        log_line("[zelvo-git] spawn: {}", failure.message());
        throw Failure("git_unavailable");
    }
}

// Strips the line ends that git adds. If the output is empty or holds nothing else, the search
// returns `npos`, and adding 1 wraps it to 0, so the text is empty.
std::string text(const process::Result& result) {
    if (!text::is_valid_utf8(result.output)) throw Failure("git_encoding");
    return result.output.substr(0, result.output.find_last_not_of("\r\n") + 1);
}

// For commands whose failure is a normal answer, such as asking for HEAD's commit before the first
// commit.
std::optional<std::string> text_if_succeeded(const process::Result& result) {
    return result.exit.succeeded() ? std::optional(text(result)) : std::nullopt;
}

// ---- The state

bool is_in_work_tree(const path& folder) {
    const auto probe = git(folder, {"rev-parse", "--is-inside-work-tree"});
    // Inside the .git folder git succeeds but prints "false", so the exit status alone isn't
    // enough.
    if (probe.exit.succeeded()) return text(probe) == "true";
    const auto errors = text::to_valid_utf8(probe.errors);
    if (errors.contains("not a git repository")) return false;
    // Other failures don't prove that there is no repository, so they must not look like an empty
    // state.
    log_line("[zelvo-git] probe: {}", errors);
    throw Failure("git_read_failed");
}

// Reads the full name and shortens it, because git's own short form is "heads/main" if there is
// also a tag "main".
std::optional<std::string> current_branch(const path& folder) {
    constexpr std::string_view branches = "refs/heads/";
    // This fails when a commit is checked out directly. Before the first commit it succeeds,
    // because HEAD already names a branch that doesn't exist yet.
    auto name = text_if_succeeded(git(folder, {"symbolic-ref", "--quiet", "HEAD"}));
    if (name && name->starts_with(branches)) name->erase(0, branches.size());
    return name;
}

std::vector<std::string> local_branches(const path& folder) {
    constexpr std::size_t most = 10'000;
    const auto list = git(folder, {"for-each-ref", "--format=%(refname:strip=2)", "refs/heads/"});
    if (!list.exit.succeeded()) throw Failure("git_read_failed");
    const auto names = text(list);
    std::vector<std::string> branches;
    for (const auto name : text::lines(names)) branches.emplace_back(name);
    if (branches.size() > most) throw Failure("git_too_many_branches");
    return branches;
}

std::string git_directory(const path& folder) {
    // A linked worktree has a git directory of its own, unlike the one of the main folder.
    const auto directory = git(folder, {"rev-parse", "--absolute-git-dir"});
    if (!directory.exit.succeeded()) throw Failure("git_read_failed");
    return text(directory);
}

std::string revision_of(const path& folder, const GitState& state) {
    // Keeps an absent value apart from a branch that is really called "None", which is written as
    // Some("None").
    const auto written = [](const std::optional<std::string>& value) {
        return value ? fmt::format("Some({})", json::quoted(*value)) : "None";
    };
    const std::array parts = {paths::text_of(folder), git_directory(folder),
                              written(state.current_branch), written(state.head)};
    // The zero byte keeps neighbouring parts from running together, as "ab" + "c" and "a" + "bc"
    // would. Its length is given because a plain "\0" would be read as an empty string.
    return crypto::sha256_hex(fmt::format("{}", fmt::join(parts, std::string_view("\0", 1))));
}

}  // namespace

GitState state(const path& folder, bool legacy) {
    if (!is_in_work_tree(folder)) return {};
    GitState state{
        .is_repository = true,
        .current_branch = current_branch(folder),
        .head = text_if_succeeded(git(folder, {"rev-parse", "--verify", "HEAD"})),
        .branches = local_branches(folder),
        .legacy_workspace = legacy,
    };
    // This needs the branch and commit filled in above. The list of branches isn't hashed, so a
    // branch added elsewhere doesn't make the user's view outdated.
    state.revision = revision_of(folder, state);
    return state;
}

// ---- Changing the branch

namespace {

void check_branch_name(const path& folder, const std::string& name) {
    // Git's own check accepts "refs/heads/-f" and "refs/heads/HEAD", so these are refused here. A
    // leading "-" could be read as an option, and a zero byte can't be passed in an argument,
    // which is why this test comes before git is run.
    const bool is_plain = !name.empty() && name.size() <= 1024 && name[0] != '-' &&
                          name != "HEAD" && text::trim(name) == name && !name.contains('\0');
    if (!is_plain || !git(folder, {"check-ref-format", "refs/heads/" + name}).exit.succeeded()) {
        throw Failure("git_invalid_branch");
    }
}

[[noreturn]] void fail_to_switch(const std::string& errors) {
    struct Cause {
        std::string_view words, code;
    };
    // The first match wins. The last entry has no words and so matches every message, which means
    // that the search below never comes back empty.
    constexpr Cause causes[] = {
        {"would be overwritten", "git_checkout_conflict"},
        {"needs merge", "git_checkout_conflict"},
        {"unmerged", "git_checkout_conflict"},
        {"already checked out", "git_branch_in_use"},
        {"already used by worktree", "git_branch_in_use"},
        {"", "git_switch_failed"},
    };
    log_line("[zelvo-git] switch: {}", errors);
    const auto cause = std::ranges::find_if(
        causes, [&](const Cause& cause) { return errors.contains(cause.words); });
    throw Failure(std::string(cause->code));
}

}  // namespace

GitState change(const path& folder, bool legacy, const BranchChange& change) {
    check_branch_name(folder, change.branch);
    const auto before = state(folder, legacy);
    if (!before.is_repository) throw Failure("git_not_repository");
    if (before.revision != change.expected_revision) throw Failure("git_state_changed");
    // Only local branches count. A tag or a remote branch of this name is still reported as
    // missing.
    const bool exists = std::ranges::count(before.branches, change.branch) > 0;
    if (change.create && exists) throw Failure("git_branch_exists");
    if (!change.create && !exists) throw Failure("git_branch_missing");

    // Without "--no-guess", git could create a local branch from a remote one of the same name.
    // After a failure, the new current branch proves a switch only if it wasn't current before.
    const auto result =
        git(folder, {"switch", "--no-guess", change.create ? "-c" : "--", change.branch});
    // If only the repository's own hook fails, git reports a failure although it has switched the
    // branch.
    const bool switched = result.exit.succeeded() || (before.current_branch != change.branch &&
                                                      current_branch(folder) == change.branch);
    if (!switched) fail_to_switch(text::to_valid_utf8(result.errors));
    // The branch has already changed here, so a failure to read must not look like a refused
    // switch.
    try {
        return state(folder, legacy);
    } catch (const Failure&) {
        throw Failure("git_result_unknown");
    }
}

// In a linked worktree or a submodule, this is its own top folder, not that of the main or outer
// repository.
std::optional<path> top_level(const path& folder) {
    return text_if_succeeded(git(folder, {"rev-parse", "--show-toplevel"}));
}

}  // namespace desktop_lib::commands::zelvo_git
