#pragma once

#include "commands/cli/automation/owned_file.h"

// The skill file, which teaches agents on this computer to use the command `korvel`.
namespace desktop_lib::commands::automation {

OwnedFile skill();

// Returns the skill's text. `launcher_name` is the name of the command that agents should run:
// "korvel" or "korvel-dev".
std::string skill_text(const std::string& launcher_name);

struct SkillInstallation {
    std::vector<Path> installed_paths;
    bool update_available = false;
    bool conflict = false;  // Another file has the skill's path.
};
SkillInstallation skill_installation();

// These run one at a time. They throw a Failure that the user can read.
void install_skill();
void uninstall_skill();

}  // namespace desktop_lib::commands::automation
