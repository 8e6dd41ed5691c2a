#pragma once

#include "commands/skills/skill_hub/catalog.h"
#include "commands/skills/skill_hub/store.h"

// Lists all skills on this computer, including those from the user or other tools.
namespace desktop_lib::commands::skill_hub {

struct SkillHubManagedInstall {
    SkillHubCatalogItem skill;
    SkillInstallStatus status;
    bool managed = false;  // Korvel has installed it.
    bool enabled = true;   // Codex uses it.

    static constexpr auto fields = std::tuple{
        json::required("skill", &SkillHubManagedInstall::skill),
        json::required("status", &SkillHubManagedInstall::status),
        json::required("managed", &SkillHubManagedInstall::managed),
        json::required("enabled", &SkillHubManagedInstall::enabled),
    };
};

// Returns the skills, sorted by id. Adds details from the marketplace to those that Korvel has
// installed, if the marketplace can be reached.
Task<std::vector<SkillHubManagedInstall>> skill_hub_installed();

}  // namespace desktop_lib::commands::skill_hub
