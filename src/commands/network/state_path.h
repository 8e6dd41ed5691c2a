#pragma once

#include <filesystem>

namespace desktop_lib::commands::network_route {

// Returns the path of the file that stores the network route in use. Korvel's other network
// settings are in the same folder. Doesn't create the file.
std::filesystem::path state_path();

}  // namespace desktop_lib::commands::network_route
