#pragma once

#include <filesystem>

#include "lib/commands.h"

// What the application tells about the computer that it runs on.
namespace desktop_lib::commands::client_profile {

// The version that a program prints with "--version", nothing when it prints none. Asks an
// unchanged program only once. Blocks.
std::optional<std::string> probe_version_cached(const std::filesystem::path& program);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::client_profile
