/*
 * Drives installs, updates, removals and restores of one small skill and checks what is on the
 * disk afterwards. Each test builds a new `SkillsHome`, and `package` makes the versions that go
 * into it. The fault tests put a `DiskWatch` around a change: its callback is asked about each
 * file operation and answers with 0 or an error code. They break a change at its first operation,
 * then at its second, and so on, and `check_whole` judges the result. The last tests cover
 * refusals, the number of backups kept, and backups that were tampered with.
 */
#include "commands/skills/skill_hub/installation.h"

#include <doctest/doctest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/times.h"
#include "commands/codex/home.h"
#include "commands/skills/skill_hub/backups.h"
#include "support/disk_watch.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands::skill_hub;

namespace {

// The version goes into the text of all three files, so two versions differ in every file and
// mixed folders can't pass as either. `id` becomes the slug, which names the folder, while the
// skill's own name stays "review".
SkillPackage package(std::string version, std::string id = "review") {
    SkillPackage package{.slug = id, .skill_name = "review", .version = version};
    package.files = {{"SKILL.md", "---\nname: review\ndescription: Reads\n---\n" + version},
                     {"references/rules.md", "rules of " + version},
                     {"scripts/run.sh", "echo " + version}};
    package.checksum = checksum_files(package.files);
    // The checksum was computed from the finished files. A test that changes the files afterwards
    // must compute it again.
    return package;
}

// Derives from `TestHome` so that the base is constructed first. The roots below are then asked
// for only when the test's home is in place.
struct SkillsHome : TestHome {
    SkillInstallStatus install(const SkillPackage& package) const {
        return install_with_roots(skills, state, package);
    }
    // Returns the skill's status as if the marketplace offered this version.
    SkillInstallStatus status(const std::string& version) const {
        // The first value is the checksum. It is left out, as in `compare_with_latest`, where only
        // the version on offer is known.
        return status_for(skills, state, {std::nullopt, "review", version, "review"});
    }
    // Returns the installed version if all its files are intact, "broken" if not, and "none" if
    // there is no folder.
    std::string version_on_disk() const {
        // Knows just these two versions. An intact folder with version 1.0.3 would be reported as
        // "broken", so tests with other versions must check in another way.
        for (const std::string version : {"1.0.0", "2.0.0"}) {
            // The expected checksum comes from a newly made package, not from a record on the
            // disk, so a wrong record can't hide damaged files.
            if (files::is_folder(folder) &&
                is_intact(folder, {.checksum = package(version).checksum})) {
                return version;
            }
        }
        // Looks for anything at the path, not just a folder, so that a stray file there counts as
        // "broken" and not as absent.
        return files::info(folder) ? "broken" : "none";
    }

    // `folder` is built from `skills`, so it has to be declared after it.
    const Path skills = commands::codex::user_skills_root(), state = user_state_root(),
               folder = skills / "review";
};

}  // namespace

TEST_CASE("a skill is installed, updated, removed and brought back with all its files") {
    const SkillsHome home;
    const auto first = home.install(package("1.0.0"));
    CHECK(first.state == SkillState::current);
    CHECK(first.installed_version == "1.0.0");
    // Asking for the status with a higher version doesn't change the disk: 1.0.0 is still the
    // installed one.
    CHECK(home.status("2.0.0").state == SkillState::update_available);
    const auto rights = [&](const char* file) {
        return std::filesystem::status(home.folder / file).permissions();
    };
    using enum std::filesystem::perms;
    // `package` gives its files no rights, so the installation itself must make the script
    // executable, and must leave the text file alone.
    CHECK((rights("scripts/run.sh") & owner_exec) != none);
    CHECK((rights("SKILL.md") & owner_exec) == none);

    CHECK(home.install(package("2.0.0")).state == SkillState::current);
    CHECK(home.version_on_disk() == "2.0.0");
    // The record of who owns the skill is kept in the state folder. A marker in the skill's folder
    // would be an extra file among the package's own.
    CHECK_FALSE(files::info(home.folder / ".korvel-skill.json"));
    REQUIRE(skill_hub_backups().size() == 1);
    CHECK(skill_hub_backups()[0].reason == "update");

    remove_skill_hub_skill("review");
    CHECK(home.version_on_disk() == "none");
    const auto backups = skill_hub_backups();  // Those of the same millisecond are unsorted.
    // There are two backups now: 1.0.0 from the update and 2.0.0 from the removal. Either can come
    // first, so look for the reason instead of using an index.
    const auto removed = std::ranges::find(backups, "removed", &SkillHubBackup::reason);
    REQUIRE(removed != backups.end());
    restore_skill_hub_backup(removed->id);
    CHECK(home.version_on_disk() == "2.0.0");
    CHECK(home.status("2.0.0").state == SkillState::current);
    // Restoring uses up its backup. Of the two, the one of 1.0.0 from the update remains.
    CHECK(skill_hub_backups().size() == 1);
}

// ---- Interruptions at every step

namespace {

// `before` sets up the starting point without faults. Only `change` runs while the disk is being
// watched.
struct Scenario {
    std::string name;
    std::function<void(const SkillsHome&)> before, change;
};

// `check_whole` compares the names, and a later test uses `scenarios[1]` as the update, so both
// names and order matter.
const std::vector<Scenario> scenarios = {
    {"install", [](const SkillsHome&) {},
     [](const SkillsHome& home) { home.install(package("2.0.0")); }},
    {"update", [](const SkillsHome& home) { home.install(package("1.0.0")); },
     [](const SkillsHome& home) { home.install(package("2.0.0")); }},
    {"remove", [](const SkillsHome& home) { home.install(package("1.0.0")); },
     [](const SkillsHome&) { remove_skill_hub_skill("review"); }},
    {"restore",
     [](const SkillsHome& home) {
         home.install(package("1.0.0"));
         // Leaves exactly one backup, which the restore then finds at index 0.
         remove_skill_hub_skill("review");
     },
     [](const SkillsHome&) { restore_skill_hub_backup(skill_hub_backups().at(0).id); }},
};

// Checks that the skill is complete or absent, has the right status, and can be restored, installed
// and removed.
void check_whole(const SkillsHome& home, const Scenario& scenario) {
    // An interrupted change may end on either side, so for an update both 1.0.0 and 2.0.0 are fine
    // here.
    const auto version = home.version_on_disk();
    CHECK(version != "broken");
    if (version != "none") {
        CHECK(home.status(version).state == SkillState::current);
    } else {
        // With no folder, no leftover record may still claim that the skill is installed.
        CHECK(home.status("1.0.0").state == SkillState::not_installed);
        // An update starts with a version in place, so an empty place would mean that the user
        // lost the skill. The other three changes start or end without a folder.
        CHECK(scenario.name != "update");
    }
    // If the skill is absent after a removal or a restore, its files must be in the one backup. An
    // interrupted first installation has nothing to bring back.
    if (version == "none" && scenario.name != "install") {
        REQUIRE(skill_hub_backups().size() == 1);
        restore_skill_hub_backup(skill_hub_backups()[0].id);
    }
    // Also runs when 2.0.0 is already there, so installing the same version again must succeed
    // too.
    CHECK(home.install(package("2.0.0")).state == SkillState::current);
    CHECK(home.version_on_disk() == "2.0.0");
    remove_skill_hub_skill("review");
}

// Runs the work in a child process. Returns false if the process ended before the work was done.
bool run_in_child(const std::function<void()>& work) {
    // The fault calls `_exit`, which would otherwise end the whole test run.
    const auto child = fork();
    if (child == 0) {
        // A change that reports a failure has still run to its end, so it counts as done and exits
        // with 0.
        try {
            work();
        } catch (const Failure&) {
        }
        // Skips the destructors and exit handlers of the copied process, which would act on things
        // that the parent still uses.
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

}  // namespace

TEST_CASE("a change that fails or ends at any step leaves the skill whole") {
    // With step 3, `one_failure` refuses only the third operation, `dead_disk` refuses the third
    // and all later ones, and `end` stops the process at the third.
    enum class Fault { one_failure, dead_disk, end };
    for (const auto& scenario : scenarios) {
        for (const auto fault : {Fault::one_failure, Fault::dead_disk, Fault::end}) {
            bool reached = true;
            // Goes on until the fault lies behind the last operation. If a change makes 12
            // operations, steps 1 to 12 hit one, and step 13 runs without a fault and is the last
            // round.
            for (int step = 1; reached; ++step) {
                CAPTURE(scenario.name);
                CAPTURE(static_cast<int>(fault));
                CAPTURE(step);
                const SkillsHome home;
                scenario.before(home);

                int count = 0;
                const auto work = [&] {
                    // The watch lives only as long as the work, so the repair and the checks below
                    // run on a working disk.
                    const DiskWatch watch([&](std::string_view, const std::string&) {
                        ++count;
                        if (fault == Fault::end && count == step) _exit(1);
                        return count == step || (fault == Fault::dead_disk && count > step) ? EIO
                                                                                            : 0;
                    });
                    scenario.change(home);
                };
                if (fault == Fault::end) {
                    // The child counts in its own copy of `count`, and the parent's stays 0. The
                    // exit status tells instead whether the step was reached.
                    reached = !run_in_child(work);
                } else {
                    try {
                        work();
                    } catch (const Failure&) {
                    }
                    reached = count >= step;
                }
                // A single failure must leave everything in order. Other faults are repaired at the
                // next start.
                if (fault != Fault::one_failure) finish_interrupted_changes();
                check_whole(home, scenario);
            }
        }
    }
}

TEST_CASE("an update that fails says what became of the old version") {
    struct Case {
        std::vector<std::string> refused;  // In order: the failing call and a part of its path.
        std::string message, on_disk;
        std::size_t backups, left_over;
    };
    const std::string saved_status = "无法保存 Skill 管理状态，请检查目录权限";
    // A second or third refusal hits the attempt to undo the first. When "rename /skills/review"
    // is refused twice, the new version can't move in and the old one can't move back. Nothing is
    // then in place, and one backup and one staged folder are left.
    const Case cases[] = {
        {{"create /rules.md"}, "无法写入 Skill 文件，请检查目录权限", "1.0.0", 0, 0},
        {{"rename /backups/review"}, "无法保存 Skill 备份记录，请检查目录权限", "1.0.0", 0, 0},
        {{"rename /skills/review"}, "Skill 安装未完成，原版本已保留，请稍后重试", "1.0.0", 0, 0},
        {{"rename /skills/review", "rename /skills/review"},
         "Skill 更新失败，且旧版本未能自动恢复；请联系客服处理",
         "none",
         1,
         1},
        {{"create /installs/"}, saved_status, "1.0.0", 0, 0},
        {{"create /installs/", "rename record-failed"}, saved_status, "1.0.0", 0, 0},
        {{"create /installs/", "rename record-failed", "remove "},
         "Skill 安装状态保存失败，且未能清理未登记版本；请联系客服处理",
         "2.0.0",
         1,
         0},
        {{"create /installs/", "rename /skills/review"},
         "Skill 更新失败，且原版本未能自动恢复；请联系客服处理",
         "none",
         1,
         1},
    };
    for (const auto& [refused, message, on_disk, backups, left_over] : cases) {
        CAPTURE(refused.back());
        const SkillsHome home;
        home.install(package("1.0.0"));
        {
            // Points to the refusal that is due next. Each is used once, so a repeated entry needs
            // a second matching call.
            auto next = refused.begin();
            const DiskWatch watch([&](std::string_view call, const std::string& path) {
                if (next == refused.end() || !next->starts_with(call)) return 0;
                // For "rename /skills/review" and the call "rename", the part from index 7 is
                // "/skills/review". For "remove " that part is empty, which every path contains,
                // so the next removal is refused wherever it is.
                if (!path.contains(next->substr(call.size() + 1))) return 0;
                ++next;
                return EIO;
            });
            CHECK_THROWS_WITH(home.install(package("2.0.0")), message.c_str());
        }
        CHECK(home.version_on_disk() == on_disk);
        CHECK(skill_hub_backups().size() == backups);
        CHECK(files::entries(home.state / "staging").size() == left_over);

        // Do what Korvel does when it starts next: repair what the failed update couldn't undo.
        finish_interrupted_changes();
        // Checks as for an update, so after the repair even the cases with "none" on the disk must
        // have a version in place again.
        check_whole(home, scenarios[1]);
    }
}

TEST_CASE("what the user changed or put there is never overwritten, and can come back") {
    const SkillsHome home;
    // This folder has no record from Korvel, so it belongs to the user although a package may have
    // the same id.
    home.write(".agents/skills/mine/SKILL.md", "my own");
    CHECK_THROWS_WITH(home.install(package("1.0.0", "mine")),
                      "本机已有同目录 Skill，且不属于 Korvel，已停止安装");
    CHECK_THROWS_WITH(remove_skill_hub_skill("mine"), "该 Skill 不属于 Korvel，无法移除");
    CHECK(home.read(".agents/skills/mine/SKILL.md") == "my own");

    // Change a file, and add a link as "npm install" does.
    home.install(package("1.0.0"));
    home.write(".agents/skills/review/references/rules.md", "my rules");
    std::filesystem::create_symlink("run.sh", home.folder / "scripts/run");
    CHECK_THROWS_WITH(home.install(package("2.0.0")),
                      "该 Skill 的本机文件已被修改，为避免覆盖，当前不能自动更新");

    // Removing a changed skill is allowed, unlike updating it, because the backup keeps the
    // changes.
    remove_skill_hub_skill("review");
    restore_skill_hub_backup(skill_hub_backups().at(0).id);
    CHECK(home.read(".agents/skills/review/references/rules.md") == "my rules");
    // The restored skill still counts as modified, so its changes aren't taken for the original
    // content of 1.0.0.
    CHECK(home.status("1.0.0").state == SkillState::modified);
}

TEST_CASE("only what the marketplace could have sent is installed") {
    struct Case {
        std::string what;
        std::function<void(SkillPackage&)> change;
    };
    const Case cases[] = {
        {"climbs out", [](auto& package) { package.files[1].path = "../../evil"; }},
        {"absolute", [](auto& package) { package.files[1].path = "/evil"; }},
        {"twice", [](auto& package) { package.files[1].path = "SKILL.md"; }},
        {"poses as installed", [](auto& package) { package.files[1].path = ".korvel-skill.json"; }},
        {"other name", [](auto& package) { package.skill_name = "other"; }},
        {"no SKILL.md", [](auto& package) { package.files.erase(package.files.begin()); }},
        {"no description",
         [](auto& package) {
             package.files[0].bytes = "---\nname: review\ndescription: ' '\n---\n";
         }},
    };
    for (const auto& [what, change] : cases) {
        CAPTURE(what);
        const SkillsHome home;
        auto changed = package("1.0.0");
        change(changed);
        // Matches the changed files, so that the refusal comes from the change itself and not from
        // a wrong checksum.
        changed.checksum = checksum_files(changed.files);
        CHECK_THROWS_WITH(home.install(changed), "Skill 安装包校验未通过，请稍后重试");
        // Nothing at all may be in the home, not even a state folder: the package is checked
        // before anything is written.
        CHECK(files::entries(home.path()).empty());
    }
}

TEST_CASE("the five newest versions that updates replaced are kept") {
    const SkillsHome home;
    // With 1 ms between installations, each backup has its own time, which decides what is oldest.
    times::StoppedClock clock;
    for (int version = 0; version <= 7; ++version) {
        home.install(package(fmt::format("1.0.{}", version)));
        clock.advance(std::chrono::milliseconds(1));
    }
    std::vector<std::string> kept;
    for (const auto& backup : skill_hub_backups()) kept.push_back(backup.version);
    std::ranges::sort(kept);
    // Eight installations replace seven versions, 1.0.0 to 1.0.6. The two oldest backups are
    // deleted, and 1.0.7 is the installed version.
    CHECK(kept == std::vector<std::string>{"1.0.2", "1.0.3", "1.0.4", "1.0.5", "1.0.6"});
}

TEST_CASE("an installation is done even if nobody can look for old versions to delete") {
    const SkillsHome home;
    // A file where the folder of backups belongs makes listing them fail. A first installation has
    // no old version to back up, so only the cleanup meets it.
    home.write(".agents/.korvel-skill-hub/backups", "no folder");
    CHECK(home.install(package("1.0.0")).state == SkillState::current);
}

TEST_CASE("a backup that was changed or names a place elsewhere is not restored") {
    const SkillsHome home;
    home.install(package("1.0.0"));
    remove_skill_hub_skill("review");
    const auto id = skill_hub_backups().at(0).id;
    const auto backup = home.state / "backups" / id;

    std::filesystem::create_symlink("SKILL.md", backup / "link");
    CHECK_THROWS_WITH(restore_skill_hub_backup(id), "Skill 备份内容已改变，无法恢复");
    // Each obstacle is taken away before the next is tried, so each message has a single cause.
    files::remove_file(backup / "link");
    const auto text = files::read(backup / "SKILL.md");
    files::write_atomic(backup / "SKILL.md", "x");
    CHECK_THROWS_WITH(restore_skill_hub_backup(id), "Skill 备份完整性校验未通过，无法恢复");
    files::write_atomic(backup / "SKILL.md", text);
    home.write(".agents/skills/review/SKILL.md", "mine");
    CHECK_THROWS_WITH(restore_skill_hub_backup(id), "本机已存在同目录 Skill，无法恢复该备份");
    CHECK(home.read(".agents/skills/review/SKILL.md") == "mine");

    const auto record = files::read(backup.native() + ".json");
    // Joined to the folder of backups, ".." leads out of it, "a/b" leads into a subfolder, and
    // "/etc" replaces the whole path, because an absolute right side wins in
    // `std::filesystem::path`.
    for (const std::string other : {"..", "a/b", "/etc"}) {
        auto value = json::parse(record);
        value.object()->set("id", other);
        files::write_atomic(backup.native() + ".json", json::write(value));
        // The record lies beside the backup's folder and names its id. One with an unusable id is
        // left out of the list, and the deletion refuses that id as well.
        CHECK(skill_hub_backups().empty());
        CHECK_THROWS_WITH(delete_skill_hub_backup(other), "Skill 备份标识无效，请刷新后重试");
    }
    files::write_atomic(backup.native() + ".json", record);
    delete_skill_hub_backup(id);
    CHECK(skill_hub_backups().empty());
    CHECK_FALSE(files::info(backup));
}
