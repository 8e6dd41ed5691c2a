/*
 * Installs, updates and removes skills by moving whole folders, so that a change can be undone or
 * finished later. An installation checks the package, writes it to a staging folder, moves an old
 * version into the backups, renames the new one into place and then writes the owner record. A
 * removal moves the folder into the backups and then deletes the record. The public functions for
 * installing, removing and repairing hold `mutation_lock` while they work; `install_with_roots`
 * takes no lock itself. After an interruption, `finish_interrupted_changes` tells from the
 * folders, records and marker files how far a change got.
 */
#include "commands/skills/skill_hub/installation.h"

#include <sys/stat.h>
#include <unistd.h>

#include <ranges>
#include <set>

#include "base/files.h"
#include "base/leftovers.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text.h"
#include "base/times.h"
#include "base/version.h"
#include "commands/codex/home.h"
#include "commands/skills/skill_hub/backups.h"
#include "commands/skills/skill_hub/front_matter.h"
#include "commands/skills/skill_hub/names.h"
#include "net/runtime.h"

namespace desktop_lib::commands::skill_hub {

// ---- Checks before an installation

namespace {

// Throws a Failure if a package has invalid paths, too many files or too much data. The message is
// for the log.
void check_files(const std::vector<SkillPackageFile>& files) {
    if (files.empty() || files.size() > most_package_files) {
        throw Failure("invalid package file count");
    }
    // Holds views of the paths in `files`, without copying them. `insert` reports false for a path
    // that is already there, which is how duplicates are found.
    std::set<std::string_view> paths;
    std::uint64_t total = 0;
    for (const auto& [path, bytes] : files) {
        if (!safe_package_path(path) || !paths.insert(path).second) {
            throw Failure(fmt::format("invalid or duplicate package path: {}", path));
        }
        if (bytes.size() > most_file_bytes) {
            throw Failure(fmt::format("package file is too large: {}", path));
        }
        total += bytes.size();
        // Checked after each file, so the loop stops at the first file that takes the total over
        // the limit.
        if (total > most_package_bytes) throw Failure("package content is too large");
    }
}

// Checks the package again from its content, without relying on how it was fetched. The slug and
// the skill's name are separate: the slug names the folder, and the name has to match SKILL.md.
void check_package(const SkillPackage& package) {
    if (!valid_id(package.slug) || !valid_id(package.skill_name) ||
        !Version::parse(package.version) || !valid_checksum(package.checksum)) {
        throw Failure("invalid package identity");
    }
    check_files(package.files);

    const auto file = std::ranges::find(package.files, "SKILL.md", &SkillPackageFile::path);
    if (file == package.files.end()) throw Failure("SKILL.md is missing");
    // This is the limit that `read_frontmatter` uses, so a larger file could be installed but its
    // metadata not read afterwards.
    if (file->bytes.size() > most_skill_file_bytes) throw Failure("SKILL.md is too large");
    if (!text::is_valid_utf8(file->bytes)) throw Failure("SKILL.md must be valid UTF-8");
    const auto about = parse_frontmatter(file->bytes);
    // `parse_frontmatter` accepts a blank description such as `"  "`, so it is refused here.
    if (about.name != package.skill_name || text::trim(about.description).empty()) {
        throw Failure("SKILL.md metadata does not match the package");
    }
    // The checksum goes into the marker and into the identity that the status is computed for, so
    // it has to describe exactly these files.
    if (checksum_files(package.files) != package.checksum) {
        throw Failure("package checksum mismatch");
    }
}

// The detailed English reason goes to the log, and the user gets one general message for each kind
// of invalid package.
void validate_package(const SkillPackage& package) {
    try {
        check_package(package);
    } catch (const Failure& failure) {
        log_line("skill_hub package validation failed: {}", failure.message());
        throw Failure("Skill 安装包校验未通过，请稍后重试");
    }
}

void check_may_install(SkillState state) {
    switch (state) {
        case SkillState::not_installed:
        case SkillState::update_available:
            return;
        case SkillState::modified:
            throw Failure("该 Skill 的本机文件已被修改，为避免覆盖，当前不能自动更新");
        case SkillState::path_conflict:
            throw Failure("本机已有同目录 Skill，且不属于 Korvel，已停止安装");
        // `install_with_roots` returns before this check if the skill is current, so there this
        // case isn't reached.
        case SkillState::current:
        case SkillState::newer_local:
        case SkillState::local:
            throw Failure("当前 Skill 状态不允许安装，请刷新后重试");
    }
}

}  // namespace

// ---- Installing

namespace {

// A temporary folder for the files of a skill. The destructor deletes it unless `keep` was called.
class Staged {
 public:
    // Doesn't create the folder. The path may be missing, also when the destructor runs, because
    // `remove_all` doesn't treat that as an error.
    explicit Staged(Path path) : path_(std::move(path)) {}
    // With a copy, two destructors would delete the same folder, and `keep` would stop only one of
    // them.
    Staged(const Staged&) = delete;
    ~Staged() {
        std::error_code ignored;  // The next start deletes the folder.
        if (!kept_) std::filesystem::remove_all(path_, ignored);
    }
    const Path& path() const { return path_; }
    void keep(bool kept = true) { kept_ = kept; }

 private:
    const Path path_;
    bool kept_ = false;
};

void write_file(const Path& path, std::string_view bytes, bool is_script) {
    constexpr auto not_written = "无法写入 Skill 文件，请检查目录权限";
    const auto file = io_step("create package file", path, not_written,
                              [&] { return files::create_public(path); });
    io_step("write package file", path, not_written, [&] { files::write_all(file, bytes); });
    io_step("set script executable permission", path, "无法设置 Skill 脚本权限，请检查目录权限",
            [&] {
                // Sets the mode on the open file, not by its path. Unlike a mode given at
                // creation, this one isn't reduced by the process's umask.
                if (is_script && fchmod(file.number(), 0755) != 0) throw SystemFailure(errno);
            });
}

void write_package(const Path& folder, const std::vector<SkillPackageFile>& files) {
    constexpr auto no_folder = "无法准备 Skill 安装目录，请稍后重试";
    io_step("create staging directory", folder, no_folder, [&] {
        // `mkdir` fails if the folder exists, so the package can't be mixed with files from an
        // earlier attempt.
        if (mkdir(folder.c_str(), 0755) != 0) throw SystemFailure(errno);
    });
    for (const auto& [path, bytes] : files) {
        // For `scripts/lib/a.py` this is `scripts/lib` in the staging folder. For `SKILL.md` it is
        // the staging folder itself.
        const auto parent = (folder / path).parent_path();
        io_step("create package directory", parent, no_folder,
                [&] { files::make_folders(parent); });
        write_file(folder / path, bytes, has_component(path, "scripts"));
    }
}

// Moves the old version back. If that fails, keeps the new version's files, so that the skill can
// still be repaired by hand.
void restore_old_version(const Path& backup, const Path& folder, Staged& new_version,
                         std::string_view operation, const char* message) {
    // Has to come before the attempt: if `undo_backup` fails, the exception skips the last line,
    // and the destructor of `new_version` then leaves the files alone.
    new_version.keep();
    io_step(operation, folder, message, [&] { undo_backup(backup, folder); });
    new_version.keep(false);
}

// Moves the new version into the user's skills folder, which the old version has already left. If
// that fails, restores the old version.
void commit(Staged& staged, const Path& folder, const std::optional<Path>& backup) {
    try {
        // The files were completely written in the staging folder, so the skill appears in the
        // user's folder by a rename and not file by file.
        files::rename(staged.path(), folder);
        staged.keep();
    } catch (const Failure& failure) {
        log_io("commit installed skill", folder, failure);
        if (backup) {
            restore_old_version(*backup, folder, staged, "restore installed skill",
                                "Skill 更新失败，且旧版本未能自动恢复；请联系客服处理");
        }
        // Reached if the old version is back or there was none. If restoring fails,
        // `restore_old_version` throws its own message instead.
        throw Failure("Skill 安装未完成，原版本已保留，请稍后重试");
    }
}

// Undoes an installation if Korvel can't save the record that it has installed the skill. Removes
// the new version from the user's skills, and restores the old one.
void remove_unrecorded(const Path& state_root, const Path& folder, const std::string& slug,
                       const std::optional<Path>& backup) {
    // A `Staged`, so that the unrecorded version is deleted at the end of this function once it
    // has been moved here.
    Staged quarantine(staging_root(state_root) /
                      fmt::format("{}-record-failed-{}", slug, times::now_ms()));
    try {
        files::rename(folder, quarantine.path());
    } catch (const Failure& failure) {
        log_io("quarantine unrecorded Skill", folder, failure);
        // If the folder can't be moved away, it is deleted where it is. If that fails too, this
        // throws before the restoring below, because the old version's place is still taken. The
        // backup then stays where it is.
        io_step("remove unrecorded Skill", folder,
                "Skill 安装状态保存失败，且未能清理未登记版本；请联系客服处理",
                [&] { files::remove_tree(folder); });
    }
    if (backup) {
        restore_old_version(*backup, folder, quarantine,
                            "restore installed skill after record failure",
                            "Skill 更新失败，且原版本未能自动恢复；请联系客服处理");
    }
}

}  // namespace

SkillInstallStatus install_with_roots(const Path& skills_root, const Path& state_root,
                                      const SkillPackage& package) {
    validate_package(package);
    const auto& slug = package.slug;
    const SkillCatalogIdentity identity{package.checksum, slug, package.version,
                                        package.skill_name};
    auto status = status_for(skills_root, state_root, identity);
    // Installing the same package again changes nothing on disk and counts as a success.
    if (status.state == SkillState::current) return status;
    check_may_install(status.state);

    const auto staging = staging_root(state_root), folder = skills_root / slug;
    io_step("create skills root", skills_root, "无法创建用户 Skill 目录，请检查目录权限",
            [&] { files::make_folders(skills_root); });
    io_step("create staging root", staging, "无法准备 Skill 安装目录，请稍后重试",
            [&] { files::make_folders(staging); });
    const OwnerMarker marker{slug,
                             package.skill_name,
                             package.display_name,
                             package.icon_url,
                             package.version,
                             package.checksum,
                             static_cast<std::uint64_t>(times::now_ms())};
    // The name combines the slug, time and process, such as `code-review-1700000000000-4321`, so
    // that attempts don't meet in one folder.
    Staged staged(staging / fmt::format("{}-{}-{}", slug, marker.installed_at_ms, getpid()));
    write_package(staged.path(), package.files);
    // Until the owner record is written, this file says that Korvel installed the skill.
    write_file(staged.path() / marker_file, marker_text(marker), false);
    // Comes before the rename in `commit`, so that a crash shortly afterwards doesn't leave a
    // skill in place whose files were not fully written.
    io_step("flush package files", staged.path(), "无法写入 Skill 文件，请检查目录权限",
            [&] { files::flush_tree(staged.path()); });

    std::optional<Path> backup;
    // Up to here, the installed version is untouched, and a failure just deletes the staging
    // folder. `create_backup` moves the old version away, so it comes as late as possible, right
    // before `commit`.
    if (status.state == SkillState::update_available) {
        const auto old_marker = read_marker(state_root, folder, slug);
        if (!old_marker) throw Failure("本机 Skill 管理状态不完整，已停止更新");
        backup = create_backup(state_root, folder, *old_marker, "update");
    }
    commit(staged, folder, backup);
    try {
        // If the process ends between `commit` and this line, the marker file is still in the
        // folder, and `finish_installation` writes the record from it.
        write_owner_record(state_root, marker);
    } catch (const Failure&) {
        remove_unrecorded(state_root, folder, slug, backup);
        // Passes on the failure to write the record, unless the cleanup above has thrown a failure
        // of its own.
        throw;
    }
    remove_marker_file(folder);
    // Waits until the record is written, because until then `remove_unrecorded` may need the
    // backup.
    prune_update_backups(state_root, slug);
    return status_for(skills_root, state_root, identity);
}

// Downloads before taking the lock, so a slow network doesn't hold up other changes. The skill's
// state may change in the meantime, which is why `install_with_roots` reads it under the lock.
Task<SkillInstallStatus> install_skill_hub_skill(SkillHubInstallRequest request) {
    const auto package = co_await fetch_skill_hub_package(std::move(request));
    co_return co_await blocking([&] {
        return mutation_lock().with([&](auto) {
            const auto skills_root = codex::user_skills_root();
            return install_with_roots(skills_root, user_state_root(), package);
        });
    });
}

// ---- Removing

namespace {

void remove(const Path& skills_root, const Path& state_root, const std::string& id) {
    constexpr auto gone = "该 Skill 已不在本机，请刷新后重试";
    // The id becomes part of a path on the next line, so it has to be checked first.
    if (!valid_id(id)) throw Failure("Skill 标识无效，请刷新目录后重试");
    const auto folder = skills_root / id;
    const auto info = io_step("read removal target", folder, gone,
                              [&] { return files::info(folder, files::Links::refuse); });
    if (!info) throw Failure(gone);
    if (!info->is_folder()) throw Failure("该目录不属于 Korvel，无法移除");
    const auto marker = read_marker(state_root, folder, id);
    if (!marker) throw Failure("该 Skill 不属于 Korvel，无法移除");
    if (marker->id != id) throw Failure("Skill 所有权信息不匹配，已停止操作");

    // Moves the folder before deleting the record. If the process ends in between, the record
    // without a folder shows `finish_backup` that the removal has to be completed.
    const auto backup = create_backup(state_root, folder, *marker, "removed");
    try {
        remove_owner_record(state_root, id);
    } catch (const Failure&) {
        try {
            undo_backup(backup, folder);
        } catch (const Failure& failure) {
            log_io("put removed Skill back", backup, failure);  // The user can restore the backup.
        }
        // Rethrows the failure to delete the record, whether or not the folder could be put back.
        throw;
    }
    // The folder is in the backups by now, so its marker file is removed there.
    remove_marker_file(backup);
}

}  // namespace

void remove_skill_hub_skill(const std::string& id) {
    mutation_lock().with([&](auto) {
        const auto skills_root = codex::user_skills_root();
        remove(skills_root, user_state_root(), id);
    });
}

// ---- Interrupted changes

namespace {

// Repairs a skill if Korvel ended during its update or removal, after moving its folder into the
// backups. Undoes the update, but completes the removal.
void finish_backup(const Path& skills_root, const Path& state_root, const BackupRecord& record) {
    const auto& marker = record.marker;
    const auto folder = skills_root / marker.id;
    // If something is at this path, the new version has arrived or the old one is back, so this
    // backup needs no repair.
    if (files::info(folder, files::Links::refuse)) return;
    // A finished removal has no record any more, and an older backup has a different marker. Both
    // are left alone, since an empty result is unequal to `marker`, too.
    if (read_marker(state_root, folder, marker.id) != marker) return;
    // If version 1.0 was moved away for an update and the new version never arrived, 1.0 moves
    // back. For a removal, the folder stays in the backups and the record goes.
    if (record.reason == "update") {
        undo_backup(backup_path(state_root, record.id), folder);
    } else {
        remove_owner_record(state_root, marker.id);
    }
}

// Completes an installation if Korvel ended after moving the skill's folder into place, but before
// writing the owner record. Takes the record's content from the marker file in the folder.
void finish_installation(const Path& state_root, const Path& folder) {
    const auto info = files::info(folder, files::Links::refuse);
    if (!info || !info->is_folder()) return;
    const auto marker = read_marker_file(folder / marker_file);
    // The folder's name has to match the marker, so a copy of a skill under another name isn't
    // recorded as installed.
    if (!marker || folder.filename() != marker->id || !is_intact(folder, *marker)) return;
    // The record is written before the marker file goes. If this is interrupted in between, the
    // next run can repeat it.
    write_owner_record(state_root, *marker);
    remove_marker_file(folder);
}

// Only logs a failure, so that the other skills are still repaired.
void try_to_finish(const std::function<void()>& work) {
    try {
        work();
    } catch (const Failure& failure) {
        log_line("skill_hub interrupted change is not finished: {}", failure.message());
    }
}

void finish_all(const Path& skills_root, const Path& state_root) {
    if (!files::is_folder(state_root)) return;
    // For an update that ended after its rename, this loop does nothing because the folder exists,
    // and the next loop writes the new version's record.
    for (const auto& record : backup_records(state_root)) {
        try_to_finish([&] { finish_backup(skills_root, state_root, record); });
    }
    if (files::is_folder(skills_root)) {
        for (const auto& folder : files::entries(skills_root)) {
            try_to_finish([&] { finish_installation(state_root, folder); });
        }
    }
    // Installations write their staging folders under the same lock that
    // `finish_interrupted_changes` holds, so what is left here belongs to attempts that have
    // ended.
    files::remove_tree(staging_root(state_root));
    for (const auto* records : {"installs", "backups"}) {
        files::remove_leftovers(state_root / records);
    }
}

}  // namespace

void finish_interrupted_changes() {
    // The outer `try_to_finish` covers what the inner ones don't, such as listing the folders or
    // deleting the staging folder: a failure there is logged and not passed to the caller.
    try_to_finish([] {
        mutation_lock().with([](auto) {
            const auto skills_root = codex::user_skills_root();
            finish_all(skills_root, user_state_root());
        });
    });
}

}  // namespace desktop_lib::commands::skill_hub
