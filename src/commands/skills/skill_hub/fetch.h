#pragma once

#include <optional>
#include <string>
#include <vector>

#include "commands/skills/skill_hub/package.h"
#include "commands/skills/skill_hub/store.h"
#include "net/task.h"

// Downloads packages from the marketplace. Nothing here touches the disk.
namespace desktop_lib::commands::skill_hub {

// ---- Information about a package

struct SkillPackageInfo {
    std::uint64_t file_count = 0, total_bytes = 0;
    bool has_scripts = false, has_assets = false;
    std::optional<bool> has_dependencies;  // Nothing if the package's metadata is invalid.
    bool is_signed = false;                // The marketplace's claim. Installing verifies it.

    static constexpr auto fields = std::tuple{
        json::required("fileCount", &SkillPackageInfo::file_count),
        json::required("totalBytes", &SkillPackageInfo::total_bytes),
        json::required("hasScripts", &SkillPackageInfo::has_scripts),
        json::required("hasAssets", &SkillPackageInfo::has_assets),
        json::optional("hasDependencies", &SkillPackageInfo::has_dependencies),
        json::required("signed", &SkillPackageInfo::is_signed),
    };
};

Task<SkillPackageInfo> skill_hub_package_info(std::string slug, std::string version);

// Returns whether the path contains a folder or file with this name.
bool has_component(std::string_view path, std::string_view name);

// ---- Downloading a package

struct SkillHubInstallRequest {
    std::string slug, version;
    std::optional<std::string> display_name, icon_url;

    static constexpr auto fields = std::tuple{
        json::required("slug", &SkillHubInstallRequest::slug),
        json::required("version", &SkillHubInstallRequest::version),
        json::optional("displayName", &SkillHubInstallRequest::display_name),
        json::optional("iconUrl", &SkillHubInstallRequest::icon_url),
    };
};

struct SkillPackage {
    std::string slug, skill_name, version, checksum;
    std::vector<SkillPackageFile> files;  // sorted by their paths
    std::optional<std::string> display_name, icon_url;
};

// Downloads a package. Throws unless it is complete and every file matches the marketplace's
// signature.
Task<SkillPackage> fetch_skill_hub_package(SkillHubInstallRequest request);

}  // namespace desktop_lib::commands::skill_hub
