/*
 * Registers the skill commands with the app, each under its own name and with the names of its
 * arguments, and completes interrupted changes when the app starts. The work itself is done by the
 * registered functions. The choice made here is whether a command is registered as running in the
 * background, as installing is, or in order, as switching, removing and restoring are.
 */
#include "commands/skills/skill_hub/skill_hub.h"

#include "commands/skills/skill_hub/backups.h"
#include "commands/skills/skill_hub/catalog.h"
#include "commands/skills/skill_hub/installation.h"
#include "commands/skills/skill_hub/installed.h"
#include "commands/skills/skill_hub/switching.h"

namespace desktop_lib::commands::skill_hub {

void add_commands(Commands& commands) {
    commands.in_background("skill_hub_categories", skill_hub_categories);
    commands.in_background("skill_hub_catalog", skill_hub_catalog, "query");
    commands.in_background("skill_hub_package_info", skill_hub_package_info, "slug", "version");
    commands.in_background("skill_hub_installed", skill_hub_installed);
    commands.in_background("install_skill_hub_skill", install_skill_hub_skill, "request");

    commands.in_order("skill_hub_status", skill_hub_status, "catalog");
    commands.in_order("set_skill_hub_skill_enabled", set_skill_hub_skill_enabled, "id", "enabled");
    commands.in_order("remove_skill_hub_skill", remove_skill_hub_skill, "id");
    commands.in_order("skill_hub_backups", skill_hub_backups);
    commands.in_order("restore_skill_hub_backup", restore_skill_hub_backup, "backupId");
    commands.in_order("delete_skill_hub_backup", delete_skill_hub_backup, "backupId");
}

// The App isn't needed here, so the parameter has no name.
void on_start(App&) {
    finish_interrupted_changes();
}

}  // namespace desktop_lib::commands::skill_hub
