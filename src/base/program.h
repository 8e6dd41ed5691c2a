#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace korvel {

// The running program's file, as it was called when the process started. After an update the system
// itself would only know the deleted one.
const std::filesystem::path& program_path();

// For a program that runs the application in another's place: what others are to start is that one.
// Before any thread is started.
void act_as_program(std::filesystem::path path);

// Nothing when there is no such variable, or when it is no UTF-8.
std::optional<std::string> environment_variable(const std::string& name);

// What stood behind the program's name when it was started.
const std::vector<std::string>& program_arguments();

}  // namespace korvel
