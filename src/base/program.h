#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace korvel {

// The running program's file, as it was called when the process started. After an update the system
// itself would only know the deleted one.
const std::filesystem::path& program_path();

// What stood behind the program's name when it was started.
const std::vector<std::string>& program_arguments();

}  // namespace korvel
