#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/guarded.h"
#include "base/json/records.h"

// The skills on this computer. Each is a folder in "~/.agents/skills", where the user and other
// tools also put skills. Owner records, which are kept outside of that folder, say which skills
// Korvel has installed. Nothing is kept in memory: every call reads the disk.
namespace desktop_lib::commands::skill_hub {

using Path = std::filesystem::path;

// ---- Places

// Returns the folder for our own data about skills, without creating it. Throws if the user has no
// home folder.
Path user_state_root();

// Returns the temporary folder for skills that are being installed or deleted. Korvel empties this
// folder at each start.
Path staging_root(const Path& state_root);

// Hold this lock while installing, removing or restoring skills.
Guarded<std::monostate>& mutation_lock();

// `io_step` runs a step that accesses the disk. If it fails, writes the system's reason to the log,
// and throws a Failure with `message` for the user.
void log_io(std::string_view operation, const Path& path, const Failure& error);
template <class F>
auto io_step(std::string_view operation, const Path& path, const char* message, F&& work) {
    try {
        return work();
    } catch (const Failure& failure) {
        log_io(operation, path, failure);
        throw Failure(message);
    }
}

// ---- Owner records

// Describes a skill that Korvel has installed.
struct OwnerMarker {
    std::string id;
    std::optional<std::string> skill_name, display_name, icon_url;
    std::string version;
    std::string checksum;  // of the files as they were installed
    std::uint64_t installed_at_ms = 0;

    static constexpr auto fields = std::tuple{
        json::required("id", &OwnerMarker::id),
        json::left_out("skillName", &OwnerMarker::skill_name),
        json::left_out("displayName", &OwnerMarker::display_name),
        json::left_out("iconUrl", &OwnerMarker::icon_url),
        json::required("version", &OwnerMarker::version),
        json::required("checksum", &OwnerMarker::checksum),
        json::required("installedAtMs", &OwnerMarker::installed_at_ms),
    };
    bool operator==(const OwnerMarker&) const = default;
};

// Returns what Korvel has recorded about the skill in `folder`: the skill's owner record or, if
// that is missing, the marker file in the folder. Returns nothing if neither is valid. The marker
// file may have been copied from another skill, so check the id in the result.
std::optional<OwnerMarker> read_marker(const Path& state_root, const Path& folder,
                                       std::string_view id);
std::optional<OwnerMarker> read_marker_file(const Path& path);

void write_owner_record(const Path& state_root, const OwnerMarker& marker);
// Does nothing if there is no record.
void remove_owner_record(const Path& state_root, std::string_view id);

// Deletes the file in a skill's folder that says that Korvel has installed the skill. It is needed
// only until the owner record says the same.
void remove_marker_file(const Path& folder);

// Returns the text of a marker file or owner record.
std::string marker_text(const OwnerMarker& marker);

// ---- Files

struct SkillPackageFile {
    std::string path;  // below the skill's folder
    std::string bytes;
};

inline constexpr std::size_t most_package_files = 2048;
inline constexpr std::uint64_t most_file_bytes = 32 << 20;
inline constexpr std::uint64_t most_package_bytes = 256 << 20;

// Returns one checksum for all files of a package: "sha256:…".
std::string checksum_files(const std::vector<SkillPackageFile>& files);
// Like `checksum_files`, for a folder. Throws a Failure with an English message if the folder can't
// be a valid package, for example because it contains a link.
std::string checksum_folder(const Path& folder);
// Returns whether the folder still contains exactly the files that were installed.
bool is_intact(const Path& folder, const OwnerMarker& marker);

// Deletes a skill's folder. Moves it to a temporary folder first, so that no program finds a
// half-deleted skill.
void discard(const Path& state_root, const Path& folder);

// ---- Status

// A skill as the marketplace offers it.
struct SkillCatalogIdentity {
    std::optional<std::string> checksum;
    std::string id, version, skill_name;

    static constexpr auto fields = std::tuple{
        json::optional("checksum", &SkillCatalogIdentity::checksum),
        json::required("id", &SkillCatalogIdentity::id),
        json::required("version", &SkillCatalogIdentity::version),
        json::required("skillName", &SkillCatalogIdentity::skill_name),
    };
};

enum class SkillState {
    not_installed,
    path_conflict,  // Korvel didn't install what is in the folder.
    modified,       // Korvel installed it, but its files were changed.
    current,
    update_available,
    newer_local,
    local,  // Korvel didn't install it. Only in the list of installed skills.
};
constexpr auto json_names(SkillState) {
    return std::array{json::named("not_installed", SkillState::not_installed),
                      json::named("path_conflict", SkillState::path_conflict),
                      json::named("modified", SkillState::modified),
                      json::named("current", SkillState::current),
                      json::named("update_available", SkillState::update_available),
                      json::named("newer_local", SkillState::newer_local),
                      json::named("local", SkillState::local)};
}

struct SkillInstallStatus {
    std::string id;
    SkillState state;
    std::optional<std::string> installed_version;
    std::string install_path;

    static constexpr auto fields = std::tuple{
        json::required("id", &SkillInstallStatus::id),
        json::required("state", &SkillInstallStatus::state),
        json::optional("installedVersion", &SkillInstallStatus::installed_version),
        json::required("installPath", &SkillInstallStatus::install_path),
    };
};

SkillInstallStatus status_for(const Path& skills_root, const Path& state_root,
                              const SkillCatalogIdentity& identity);
// Returns the status of each skill in `catalog`, in the same order.
std::vector<SkillInstallStatus> skill_hub_status(const std::vector<SkillCatalogIdentity>& catalog);

}  // namespace desktop_lib::commands::skill_hub
