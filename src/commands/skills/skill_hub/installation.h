#pragma once

#include "commands/skills/skill_hub/fetch.h"

// Putting skills into the user's folder and taking them out again.
//
// A new version is written beside the skills first and takes its place in one step; the old one has
// moved into the backups just before. Whatever fails or ends in between, the skill is whole: the
// new version or the old one.
namespace desktop_lib::commands::skill_hub {

// Installs this version or updates to it. What the user changed or put there is never overwritten.
Task<SkillInstallStatus> install_skill_hub_skill(SkillHubInstallRequest request);

// The part of it that works on the disk.
SkillInstallStatus install_with_roots(const Path& skills_root, const Path& state_root,
                                      const SkillPackage& package);

// Moves a skill that Korvel installed into the backups. Codex's configuration keeps what it says
// about the skill.
void remove_skill_hub_skill(const std::string& id);

// Finishes what the program was doing when it was ended in the middle. Never fails.
void finish_interrupted_changes();

}  // namespace desktop_lib::commands::skill_hub
