/*
 * Moves skill folders into a backups folder and back by renaming them, with a JSON record beside
 * each backup. Creating a backup writes the record and then moves the folder. Restoring checks the
 * record, the target and the content, then writes the owner record, moves the folder and deletes
 * the backup's record. Lists are read from disk at every call, so there is no cache to keep in
 * step. The entry points that restore or delete hold `mutation_lock` throughout, while listing
 * doesn't take it.
 */
#include "commands/skills/skill_hub/backups.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/times.h"
#include "commands/codex/home.h"
#include "commands/skills/skill_hub/names.h"

namespace desktop_lib::commands::skill_hub {

namespace {

Path backups_folder(const Path& state_root) {
    return state_root / "backups";
}

Path record_path(const Path& backup) {
    // The suffix is added to the whole path, so the record of "backups/x" is its neighbour
    // "backups/x.json". The scan of the backups relies on that ending.
    return backup.native() + ".json";
}

bool is_usable(const BackupRecord& record) {
    return valid_id(record.marker.id) && valid_checksum(record.marker.checksum);
}

BackupRecord read_backup_record(const Path& state_root, const std::string& id) {
    // Check the id before it becomes part of a path, because it comes from the caller.
    if (!safe_local_component(id)) throw Failure("Skill 备份标识无效，请刷新后重试");
    const auto path = record_path(backup_path(state_root, id));
    const auto text = io_step("read backup record", path, "无法读取 Skill 备份，请刷新后重试",
                              [&] { return files::read_text(path); });
    BackupRecord record;
    try {
        record = json::read<BackupRecord>(text);
    } catch (const Failure& failure) {
        log_line("skill_hub backup record decode failed ({}): {}", paths::text_of(path),
                 failure.message());
        throw Failure("Skill 备份记录已损坏，无法恢复");
    }
    // The id inside the record must match the one asked for. The marker's id must be valid too,
    // because `restore` uses it as the name of the skill's folder.
    if (record.id != id || !is_usable(record)) throw Failure("Skill 备份记录无效，无法恢复");
    return record;
}

void write_record(const Path& path, const BackupRecord& record) {
    auto value = json::encode(record);
    // Leaves out the field if it is false. The record's definition gives it a default, so it reads
    // back as false.
    if (!record.modified) value.object()->erase("modified");
    try {
        files::write_atomic(path, json::write(value, json::Keys::as_given, json::Layout::indented));
    } catch (const Failure& failure) {
        log_line("skill_hub backup record write failed ({}): {}", record.id, failure.message());
        throw Failure("无法保存 Skill 备份记录，请检查目录权限");
    }
}

// Deletes the record of a backup. Ignores a failure, because a record without the backup's folder
// does no harm.
void remove_record(const Path& backup, std::string_view operation) {
    try {
        files::remove_file(record_path(backup));
    } catch (const Failure& failure) {
        log_io(operation, record_path(backup), failure);
    }
}

}  // namespace

Path backup_path(const Path& state_root, const std::string& id) {
    return backups_folder(state_root) / id;
}

// ---- Creating and undoing backups

Path create_backup(const Path& state_root, const Path& folder, const OwnerMarker& marker,
                   const std::string& reason) {
    const auto backups = backups_folder(state_root);
    io_step("create backup root", backups, "无法准备 Skill 备份目录，请稍后重试",
            [&] { files::make_folders(backups); });

    const auto now = static_cast<std::uint64_t>(times::now_ms());
    // The UUID keeps two backups of the same skill apart even if they are made in the same
    // millisecond.
    const auto id = fmt::format("{}-{}-{}", marker.id, now, crypto::new_uuid());
    const auto backup = backups / id;
    // The folder is compared with its marker here, while it is still in its old place. After the
    // move, `is_intact` would look at a path that no longer exists.
    write_record(record_path(backup), {.id = id,
                                       .marker = marker,
                                       .reason = reason,
                                       .created_at_ms = now,
                                       .modified = !is_intact(folder, marker)});
    try {
        files::rename(folder, backup);
    } catch (const Failure& failure) {
        log_io("backup installed skill", folder, failure);
        // The folder hasn't moved, so the record just written describes nothing and is taken back.
        remove_record(backup, "undo Skill backup record");
        throw Failure("无法备份当前 Skill，已停止操作");
    }
    return backup;
}

void undo_backup(const Path& backup, const Path& folder) {
    // If the move throws, the record stays, and the backup can still be listed and restored.
    files::rename(backup, folder);
    remove_record(backup, "undo Skill backup record");
}

void prune_update_backups(const Path& state_root, std::string_view skill_id) {
    constexpr int most_kept = 5;
    int kept = 0;
    std::vector<BackupRecord> records;
    try {
        records = backup_records(state_root);
    } catch (const Failure&) {
        return;  // The log contains the reason. The next update tries again.
    }
    for (const auto& record : records) {
        // The order of the conditions matters: `kept` grows only for update backups of this skill.
        // The records come newest first, so with seven such backups the counts 1 to 5 are kept,
        // and 6 and 7 are deleted. Backups with another reason are neither counted nor deleted.
        if (record.marker.id != skill_id || record.reason != "update" || ++kept <= most_kept)
            continue;
        const auto backup = backup_path(state_root, record.id);
        try {
            // The folder goes before its record. If `discard` throws, the record remains, and the
            // loop goes on with the next backup.
            discard(state_root, backup);
            remove_record(backup, "prune Skill update backup record");
        } catch (const Failure& failure) {
            log_io("prune Skill update backup", backup, failure);
        }
    }
}

// ---- Listing, restoring and deleting backups

std::vector<BackupRecord> backup_records(const Path& state_root) {
    const auto backups = backups_folder(state_root);
    // If `info` finds nothing at this path, there are no backups yet, and the result is an empty
    // list instead of a failure.
    const auto entries = io_step(
        "scan Skill backups", backups, "无法读取 Skill 备份，请稍后重试",
        [&] { return files::info(backups) ? files::entries(backups) : std::vector<Path>(); });

    std::vector<BackupRecord> records;
    for (const auto& path : entries) {
        if (path.extension() != ".json") continue;
        try {
            auto record = json::read<BackupRecord>(files::read(path));
            // The record's own id names the folder to look for, so it is checked before it is
            // joined to the path.
            if (is_usable(record) && safe_local_component(record.id) &&
                files::is_folder(backups / record.id)) {
                records.push_back(std::move(record));
            }
        } catch (const Failure&) {
            // Skip the file: it is damaged, or not a record of a backup.
        }
    }
    // The id decides between backups of the same millisecond, so the order is the same at every
    // call. The lambda must take the record by reference, because `std::tie` returns references to
    // its fields.
    std::ranges::sort(records, std::greater(), [](const BackupRecord& record) {
        return std::tie(record.created_at_ms, record.id);
    });
    return records;
}

std::vector<SkillHubBackup> skill_hub_backups() {
    std::vector<SkillHubBackup> backups;
    // The names are bound by position, so they must follow the order of the fields in
    // `BackupRecord`.
    for (const auto& [id, marker, reason, created_at_ms, _] : backup_records(user_state_root())) {
        backups.push_back({id, marker.id, marker.display_name.value_or(marker.id), marker.version,
                           reason, created_at_ms});
    }
    return backups;
}

namespace {

void check_content(const Path& backup, const BackupRecord& record) {
    // The marker's checksum describes the files as installed. Files that the user had changed
    // before the backup can't match it, so they are restored without this check.
    if (record.modified) return;
    std::string checksum;
    try {
        checksum = checksum_folder(backup);
    } catch (const Failure& failure) {
        log_line("skill_hub backup validation failed ({}): {}", record.id, failure.message());
        throw Failure("Skill 备份内容已改变，无法恢复");
    }
    if (checksum != record.marker.checksum) {
        throw Failure("Skill 备份完整性校验未通过，无法恢复");
    }
}

// Everything that can refuse the backup comes before the first change to the owner records, so a
// refused restore leaves both the backup and the owner records as they were.
void restore(const Path& skills_root, const Path& state_root, const std::string& backup_id) {
    const auto record = read_backup_record(state_root, backup_id);
    const auto backup = backup_path(state_root, backup_id);
    const auto folder = skills_root / record.marker.id;
    std::error_code ignored;
    // This overload reports errors through its argument instead of throwing, and returns false if
    // the status can't be read.
    if (std::filesystem::exists(folder, ignored)) {
        throw Failure("本机已存在同目录 Skill，无法恢复该备份");
    }
    io_step("create skills root for restore", skills_root, "无法准备 Skill 目录，请检查目录权限",
            [&] { files::make_folders(skills_root); });
    check_content(backup, record);

    // Write the owner record before restoring the folder. Otherwise, if the program ended in
    // between, the skill would count as one that the user has added.
    write_owner_record(state_root, record.marker);
    try {
        files::rename(backup, folder);
    } catch (const Failure& failure) {
        log_io("restore Skill backup", backup, failure);
        // Takes back the owner record written above. Otherwise it would remain for a skill that
        // isn't installed.
        remove_owner_record(state_root, record.marker.id);
        throw Failure("无法恢复 Skill 备份，请检查目录权限");
    }
    // The skill is already back in place, so a failure here is only logged and the restore still
    // succeeds.
    remove_record(backup, "remove restored backup record");
}

void remove(const Path& state_root, const std::string& backup_id) {
    // Called for its checks alone: it throws on a bad id or an unusable record before anything is
    // deleted.
    read_backup_record(state_root, backup_id);
    const auto backup = backup_path(state_root, backup_id);
    io_step("delete Skill backup", backup, "无法删除 Skill 备份，请检查目录权限",
            [&] { discard(state_root, backup); });
    // Unlike `remove_record`, this reports a failure to the user. The folder is gone by then, so
    // the record left behind no longer appears in lists.
    io_step("delete Skill backup record", record_path(backup),
            "Skill 文件已清理，但备份记录未能删除，请刷新后重试",
            [&] { files::remove_file(record_path(backup)); });
}

}  // namespace

void restore_skill_hub_backup(const std::string& backup_id) {
    mutation_lock().with([&](auto) {
        const auto skills_root = codex::user_skills_root();
        restore(skills_root, user_state_root(), backup_id);
    });
}

void delete_skill_hub_backup(const std::string& backup_id) {
    mutation_lock().with([&](auto) { remove(user_state_root(), backup_id); });
}

}  // namespace desktop_lib::commands::skill_hub
