#include "commands/network/state_path.h"

#include <cstdlib>

#include "base/paths.h"
#include "deployment.h"

namespace desktop_lib::commands::network_route {

std::filesystem::path state_path() {
    if (const auto* path = std::getenv("KORVEL_ROUTE_STATE_PATH")) return path;
    const auto folder =
        std::string(deployment::identifier) + (deployment::development() ? ".dev" : "");
    // The application's data folder, as in bridge/app.cpp, or the one for development beside it.
    return korvel::paths::home_folder().value_or("") / "Library/Application Support" / folder /
           "network-route.json";
}

}  // namespace desktop_lib::commands::network_route
