/*
 * Reads the pet's switch from settings.json; a value that isn't a boolean means off.
 */
#include "commands/pet/desktop_pet.h"

namespace desktop_lib::commands::desktop_pet {

bool enabled(App& app) {
    const auto setting = app.shell().settings().file("settings.json").get("desktopPet.enabled");
    return setting.boolean().value_or(false);
}

}  // namespace desktop_lib::commands::desktop_pet
