#pragma once

#include <filesystem>

namespace korvel {

// The running program's file, as it was called when the process started. After an update the system
// itself would only know the deleted one.
const std::filesystem::path& program_path();

}  // namespace korvel
