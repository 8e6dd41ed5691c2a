#pragma once

#include "commands/cli/automation/owned_file.h"

// The file that teaches agents on this computer to work with the launcher.
namespace desktop_lib::commands::automation {

OwnedFile skill();

// For the launcher of that name.
std::string skill_text(const std::string& launcher_name);

struct SkillInstallation {
    std::vector<Path> installed_paths;
    bool update_available = false;
    bool conflict = false;  // Somebody else's file is in the way.
};
SkillInstallation skill_installation();

// One at a time. Both fail with a sentence for the user.
void install_skill();
void uninstall_skill();

}  // namespace desktop_lib::commands::automation
