#pragma once

#include "commands/skills/skill_hub/store.h"

// What updates replaced and what the user removed. A skill's folder moves into the backups as a
// whole and back the same way, so that it is always at exactly one of the two places.
//
// The record of a backup is written before the folder comes and deleted after it has gone; without
// its folder it stands for nothing. So no skill gets lost when the program ends between two steps.
namespace desktop_lib::commands::skill_hub {

struct BackupRecord {
    std::string id;
    OwnerMarker marker;
    std::string reason;  // "update" or "removed"
    std::uint64_t created_at_ms = 0;
    // The user had changed the files, so no checksum tells how they have to be.
    bool modified = false;

    static constexpr auto fields = std::tuple{
        json::required("id", &BackupRecord::id),
        json::required("marker", &BackupRecord::marker),
        json::required("reason", &BackupRecord::reason),
        json::required("createdAtMs", &BackupRecord::created_at_ms),
        json::defaulted("modified", &BackupRecord::modified),
    };
};

// A backup as pages see it.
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

// All that can be used, newest first.
std::vector<BackupRecord> backup_records(const Path& state_root);
Path backup_path(const Path& state_root, const std::string& id);

// ---- For whoever replaces or removes a skill and therefore holds the mutation lock

// Moves the folder into the backups and gives its new path. When that fails, it is where it was.
Path create_backup(const Path& state_root, const Path& folder, const OwnerMarker& marker,
                   const std::string& reason);
// Moves it back; then it is no backup any more. When that fails, it stays one.
void undo_backup(const Path& backup, const Path& folder);
// Keeps the five newest versions that updates replaced. Never fails.
void prune_update_backups(const Path& state_root, std::string_view skill_id);

}  // namespace desktop_lib::commands::skill_hub
