#pragma once

#include "commands/skills/skill_hub/catalog.h"
#include "commands/skills/skill_hub/store.h"

// All skills on this computer, also those that other tools or the user put there.
namespace desktop_lib::commands::skill_hub {

struct SkillHubManagedInstall {
    SkillHubCatalogItem skill;
    SkillInstallStatus status;
    bool managed = false;  // by Korvel
    bool enabled = true;   // in Codex

    static constexpr auto fields = std::tuple{
        json::required("skill", &SkillHubManagedInstall::skill),
        json::required("status", &SkillHubManagedInstall::status),
        json::required("managed", &SkillHubManagedInstall::managed),
        json::required("enabled", &SkillHubManagedInstall::enabled),
    };
};

// Sorted by id. The marketplace adds what it knows about Korvel's own; without it the list is what
// the disk says.
Task<std::vector<SkillHubManagedInstall>> skill_hub_installed();

}  // namespace desktop_lib::commands::skill_hub
