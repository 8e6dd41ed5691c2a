#pragma once

#include <filesystem>

namespace desktop_lib::commands::network_route {

// Returns the path of the file that holds the network route in use. The network's other settings
// are files beside it. Creates nothing.
std::filesystem::path state_path();

}  // namespace desktop_lib::commands::network_route
