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

// The skills on this computer. Each is a folder below "~/.agents/skills", where other tools and the
// user put some too; an owner record beside that folder tells which ones Korvel installed. Nothing
// is kept in memory: every call looks at the disk.
namespace desktop_lib::commands::skill_hub {

using Path = std::filesystem::path;

// ---- Places

// Builds a path and creates nothing. Fails when there is no home folder.
Path user_state_root();

// Folders that are being written or deleted. What lies here when the program starts is waste.
Path staging_root(const Path& state_root);

// Whoever installs, removes or restores skills does it inside `with`, one at a time.
Guarded<std::monostate>& mutation_lock();

// Work on the disk that may fail: the system's reason goes to the diagnostics, the user reads the
// message.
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

// What Korvel installed, and under which name.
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

// The owner record; where there is none, the marker file inside the skill's folder. Nothing when
// neither says anything useful. The marker may name another skill: compare its id.
std::optional<OwnerMarker> read_marker(const Path& state_root, const Path& folder,
                                       std::string_view id);
std::optional<OwnerMarker> read_marker_file(const Path& path);

void write_owner_record(const Path& state_root, const OwnerMarker& marker);
// Fine when there is none.
void remove_owner_record(const Path& state_root, std::string_view id);

// Deletes the marker file in a skill's folder once the owner record stands for it.
void forget_marker_file(const Path& folder);

// The marker as its files hold it.
std::string marker_text(const OwnerMarker& marker);

// ---- Files

struct SkillPackageFile {
    std::string path;  // below the skill's folder
    std::string bytes;
};

inline constexpr std::size_t most_package_files = 2048;
inline constexpr std::uint64_t most_file_bytes = 32 << 20;
inline constexpr std::uint64_t most_package_bytes = 256 << 20;

// One checksum for all files of a package: "sha256:…".
std::string checksum_files(const std::vector<SkillPackageFile>& files);
// The same for a folder. Fails with an English reason when it holds what no package can.
std::string checksum_folder(const Path& folder);
// Whether the folder holds exactly what was installed.
bool is_intact(const Path& folder, const OwnerMarker& marker);

// Deletes a folder. It leaves its place in one step, so that nobody ever finds half of it there.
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
    path_conflict,  // what lies there is not Korvel's
    modified,       // Korvel's, but its files were changed
    current,
    update_available,
    newer_local,
    local,  // only in the list of installed skills: somebody else's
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
// For each of them, in their order.
std::vector<SkillInstallStatus> skill_hub_status(const std::vector<SkillCatalogIdentity>& catalog);

}  // namespace desktop_lib::commands::skill_hub
