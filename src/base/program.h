#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace korvel {

// Returns the path that this program's file had when the process started. Once an update has
// replaced the file, the system itself only returns this path with " (deleted)" at its end.
const std::filesystem::path& program_path();

// Makes `program_path` return another program. For the test runner, which contains the
// application's code, but has to start the real application. Call it before any thread is started.
void act_as_program(std::filesystem::path path);

// Returns nothing if the variable isn't set or isn't UTF-8.
std::optional<std::string> environment_variable(const std::string& name);

// Returns the arguments of this program, without its name.
const std::vector<std::string>& program_arguments();

}  // namespace korvel
