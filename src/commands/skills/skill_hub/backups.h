#pragma once

#include "commands/skills/skill_hub/store.h"

// Backups of skills that an update has replaced or the user has removed. A skill's folder moves
// into the backups and back as a whole, so it is always in exactly one of the two places.
//
// The record of a backup is written before the folder arrives, and deleted after it has left. A
// record without a folder is ignored. So no skill is lost if the program ends between two steps.
namespace desktop_lib::commands::skill_hub {

struct BackupRecord {
    std::string id;
    OwnerMarker marker;
    std::string reason;  // "update" or "removed"
    std::uint64_t created_at_ms = 0;
    // Whether the user had changed the files. If so, the checksum can't verify the backup.
    bool modified = false;

    static constexpr auto fields = std::tuple{
        json::required("id", &BackupRecord::id),
        json::required("marker", &BackupRecord::marker),
        json::required("reason", &BackupRecord::reason),
        json::required("createdAtMs", &BackupRecord::created_at_ms),
        json::defaulted("modified", &BackupRecord::modified),
    };
};

// The part of a backup's record that pages get.
struct SkillHubBackup {
    std::string id, skill_id, display_name, version, reason;
    std::uint64_t created_at_ms;

    static constexpr auto fields = std::tuple{
        json::required("id", &SkillHubBackup::id),
        json::required("skillId", &SkillHubBackup::skill_id),
        json::required("displayName", &SkillHubBackup::display_name),
        json::required("version", &SkillHubBackup::version),
        json::required("reason", &SkillHubBackup::reason),
        json::required("createdAtMs", &SkillHubBackup::created_at_ms),
    };
};

std::vector<SkillHubBackup> skill_hub_backups();
void restore_skill_hub_backup(const std::string& backup_id);
void delete_skill_hub_backup(const std::string& backup_id);

// Returns all usable backups, the newest first.
std::vector<BackupRecord> backup_records(const Path& state_root);
Path backup_path(const Path& state_root, const std::string& id);

// ---- For callers that hold `mutation_lock`

// Moves a skill's folder into the backups and returns its new path. If that fails, the folder stays
// where it is.
Path create_backup(const Path& state_root, const Path& folder, const OwnerMarker& marker,
                   const std::string& reason);
// Moves a backup back and deletes its record. If that fails, the backup stays.
void undo_backup(const Path& backup, const Path& folder);
// Keeps only the skill's five newest backups from updates. Only logs failures.
void prune_update_backups(const Path& state_root, std::string_view skill_id);

}  // namespace desktop_lib::commands::skill_hub
