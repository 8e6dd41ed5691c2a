#include "commands/workbuddy/workbuddy.h"

#include "commands/workbuddy/integration.h"
#include "commands/workbuddy/trial.h"

namespace desktop_lib::commands::workbuddy {

void add_commands(Commands& commands) {
    commands.in_background("workbuddy_session", workbuddy_session, "ownerUserId", "sessionToken");
    commands.in_background("workbuddy_status", workbuddy_status, "ownerUserId", "configDirectory");
    commands.in_background("workbuddy_apply", workbuddy_apply, "ownerUserId", "configDirectory",
                           "expectedRevision", "models");
    commands.in_background("workbuddy_remove", workbuddy_remove, "ownerUserId", "configDirectory",
                           "expectedRevision");
    commands.in_background("workbuddy_models", workbuddy_models, "ownerUserId", "providerId");
    commands.in_background("workbuddy_probe", workbuddy_probe, "ownerUserId", "model");
}

}  // namespace desktop_lib::commands::workbuddy
