#pragma once

#include <filesystem>

namespace desktop_lib::commands::network_route {

// Where the route in use is kept, and beside it the network's other settings. Creates nothing.
std::filesystem::path state_path();

}  // namespace desktop_lib::commands::network_route
