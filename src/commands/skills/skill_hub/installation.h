#pragma once

#include "commands/skills/skill_hub/fetch.h"

// Installs skills into the user's folder, and removes them.
//
// A new version is first written to a temporary folder. Then the old version moves into the
// backups, and the new one takes its place. If a step fails or the program ends in between, the
// user keeps a complete skill: the old version or the new one.
namespace desktop_lib::commands::skill_hub {

// Installs a skill, or updates it to this version. Never overwrites what the user has changed or
// added.
Task<SkillInstallStatus> install_skill_hub_skill(SkillHubInstallRequest request);

// Installs a downloaded package. The second half of `install_skill_hub_skill`.
SkillInstallStatus install_with_roots(const Path& skills_root, const Path& state_root,
                                      const SkillPackage& package);

// Removes a skill that Korvel has installed, and keeps it as a backup. Its entries in Codex's
// configuration stay.
void remove_skill_hub_skill(const std::string& id);

// Finishes or undoes changes that were interrupted when the program ended. Only logs failures.
void finish_interrupted_changes();

}  // namespace desktop_lib::commands::skill_hub
