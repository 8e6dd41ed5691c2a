#pragma once

#include <filesystem>
#include <map>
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

using Variables = std::map<std::string, std::string, std::less<>>;
// What another program was started with: its folder in /proc names it. Empty for one that has ended
// or is another user's.
Variables environment_of(const std::filesystem::path& process);

// What stood behind the program's name when it was started.
const std::vector<std::string>& program_arguments();

}  // namespace korvel
