/*
 * Tests the reading and changing of branches against the real git, in repositories that shell
 * commands build in a temporary home folder. The fixture's `change` fetches a fresh revision
 * before each call, so a test meets the outdated-revision failure only where it calls the real
 * `change` with an older one. Steps within a test build on each other: the current branch and the
 * files left by one check are the starting point of the next.
 */
#include "commands/zelvo/zelvo_git/repository.h"

#include <doctest/doctest.h>

#include "base/process.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands::zelvo_git;
using std::chrono::seconds;

namespace {

// Runs the real git in a temporary home folder, without the user's own settings.
class Repositories {
 public:
    Repositories() {
        // Commits need a name and an email, and the tests expect the first branch to be "main".
        // Adding a submodule from a local folder needs the file protocol to be allowed.
        home_.write(".gitconfig",
                    "[user]\nname = a\nemail = a@example.com\n[init]\ndefaultBranch = main\n"
                    "[protocol \"file\"]\nallow = always\n");
        home_.set("GIT_CONFIG_NOSYSTEM", "1");
        // Pretend that Korvel was started by a git hook of another repository.
        home_.set("GIT_DIR", (home_ / "elsewhere").native());
    }
    files::Path operator/(const files::Path& below) const { return home_ / below; }
    void write(const files::Path& file, std::string_view text) const { home_.write(file, text); }

    // Creates the folder if needed, then runs the commands in it. With "-e" the shell stops at the
    // first command that fails, so a broken setup doesn't go unnoticed.
    std::string run(const files::Path& folder, const std::string& commands) const {
        files::make_folders(home_ / folder);
        // GIT_DIR is removed here because the constructor sets it to a misleading folder. The code
        // under test has to cope with that by itself, the setup commands should not.
        const auto result = process::run({.program = "sh",
                                          .arguments = {"-ec", commands},
                                          .environment = {{"GIT_DIR", std::nullopt}},
                                          .folder = home_ / folder},
                                         seconds(30));
        CAPTURE(commands);
        CAPTURE(result.errors);
        // The merge in these tests is meant to end in a conflict, which git reports as a failure.
        CHECK((result.exit.succeeded() || commands.contains("merge")));
        return result.output;
    }

    // Changes the branch. Returns the branch that is current then, or the message of the Failure.
    std::string change(const files::Path& folder, const std::string& branch, bool create = false) {
        const auto revision = state(home_ / folder, false).revision;
        try {
            return commands::zelvo_git::change(home_ / folder, false, {branch, create, revision})
                .current_branch.value_or("-");
        } catch (const Failure& failure) {
            return failure.message();
        }
    }

 private:
    TestHome home_;
};

}  // namespace

TEST_CASE("a repository is shown as it stands, from its first moment on") {
    const Repositories home;
    // The command does nothing; the call is there to create the folder.
    home.run("plain", "true");
    // The absent branch and commit are written as null, while the absent reason for a blocked
    // change doesn't appear at all.
    CHECK(json::to_text(state(home / "plain", false)) ==
          R"({"isRepository":false,"currentBranch":null,"head":null,"branches":[],"revision":"",)"
          R"("legacyWorkspace":false})");

    home.run("r", "git init");
    auto now = state(home / "r", true);
    // HEAD names "main" before the first commit, although no such branch is listed yet. The
    // revision is a SHA-256 hash in hexadecimal, hence 64 characters.
    CHECK((now.is_repository && now.legacy_workspace && now.current_branch == "main"));
    CHECK((!now.head && now.branches.empty() && now.revision.size() == 64));

    // A tag with the same name as the branch must not change the result.
    home.run("r/below", "git commit --allow-empty -m 1; git branch '话/题'; git tag main");
    now = state(home / "r/below", false);
    CHECK(now.current_branch == "main");
    // The commit's hash has 40 digits; cutting there drops the line end.
    CHECK(now.head == home.run("r", "git rev-parse HEAD").substr(0, 40));
    CHECK(now.branches == std::vector<std::string>{"main", "话/题"});
    CHECK_FALSE(state(home / "r/.git", false).is_repository);

    home.run("r", "git checkout --detach");
    CHECK_FALSE(state(home / "r", false).current_branch);
    // The commit is the same as before, but the branch is gone, and that alone must change the
    // revision. Both states are read from r/below because the folder is part of the hash.
    CHECK(state(home / "r/below", false).revision != now.revision);
    // Git reports the folder with links resolved, and the temporary home may itself lie behind a
    // link.
    CHECK(std::filesystem::canonical(home / "r") == top_level(home / "r/below"));
}

TEST_CASE("branches change only as asked, and nothing is lost by it") {
    Repositories home;
    // Builds one obstacle for each outcome below. "busy" is checked out in a second worktree, and
    // "-f" is made with update-ref because `git branch` refuses such a name. "file" holds 2 on
    // "other" but 1 on "main", and "remote" exists only as a remote branch.
    home.run("r", R"(
        git init; echo 1 >file; git add .; git commit -m 1
        git branch other; git branch busy; git worktree add ../copy busy
        git update-ref refs/heads/-f HEAD; git tag tagged
        git switch other; echo 2 >file; git commit -am 2; git switch main
        git update-ref refs/remotes/origin/remote HEAD; git config remote.origin.url x)");
    CHECK(home.change("r", "new", true) == "new");
    CHECK(home.change("r", "main") == "main");

    struct Case {
        std::string branch, outcome;
        bool create = false;
    };
    // All of these must fail, so "main" stays current throughout. "other/below" is a valid name,
    // but git can't store it beside a branch "other", and its message fits none of the known
    // causes.
    const Case cases[] = {
        {"", "git_invalid_branch"},       {"-f", "git_invalid_branch"},
        {"HEAD", "git_invalid_branch"},   {" other", "git_invalid_branch"},
        {"a..b", "git_invalid_branch"},   {std::string(1025, 'a'), "git_invalid_branch"},
        {"@{-1}", "git_invalid_branch"},  {"-c", "git_invalid_branch", true},
        {"remote", "git_branch_missing"}, {"tagged", "git_branch_missing"},
        {"file", "git_branch_missing"},   {"other", "git_branch_exists", true},
        {"busy", "git_branch_in_use"},    {"other/below", "git_switch_failed", true},
    };
    for (const auto& [branch, outcome, create] : cases) {
        CAPTURE(branch);
        CHECK(home.change("r", branch, create) == outcome);
    }

    // Uncommitted changes are kept when the branch changes. If they conflict with the other branch,
    // the switch is refused.
    home.write("r/file", "mine");
    // "other" has a different version of the file, so switching would overwrite the edit. "new"
    // was made from "main" and has the same version, so the edit can be carried over.
    CHECK(home.change("r", "other") == "git_checkout_conflict");
    CHECK(home.change("r", "new") == "new");
    CHECK(files::read(home / "r/file") == "mine");
    home.run("r", "git commit -am mine; git merge other");
    CHECK(home.change("r", "main") == "git_switch_failed");
    CHECK(home.run("r", "git status").contains("both modified:   file"));

    const auto before = state(home / "copy", false);
    CHECK(home.change("copy", "later", true) == "later");
    // The revision was taken while "busy" was current. The switch to "later" has made it outdated.
    CHECK_THROWS_WITH(change(home / "copy", false, {"busy", false, before.revision}),
                      "git_state_changed");
    // Worktrees share their hooks, so this one also runs for the copy. It fails after git has
    // switched, and the change must still count as done.
    home.run("copy", R"(
        printf '#!/bin/sh\nexit 1' >../r/.git/hooks/post-checkout
        chmod +x ../r/.git/hooks/post-checkout)");
    CHECK(home.change("copy", "busy") == "busy");
    home.run("plain", "true");
    CHECK(home.change("plain", "main") == "git_not_repository");
}

TEST_CASE("a submodule is a repository of its own") {
    Repositories home;
    home.run("inner", "git init; git commit --allow-empty -m 1");
    home.run("outer", "git init; git submodule add ../inner part; git commit -m 1");
    // The new branch must appear in the submodule only, and the outer repository must keep its
    // single branch.
    CHECK(home.change("outer/part", "new", true) == "new");
    CHECK(state(home / "outer", false).branches == std::vector<std::string>{"main"});
    CHECK(top_level(home / "outer/part") == std::filesystem::canonical(home / "outer/part"));
}
