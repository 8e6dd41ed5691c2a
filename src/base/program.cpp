#include "base/program.h"

#include <unistd.h>

#include "base/processes.h"
#include "base/text.h"

namespace korvel {

namespace {

std::vector<std::string> read_program_arguments() {
    auto words = processes::command_line_of(getpid());
    if (!words.empty()) words.erase(words.begin());
    return words;
}

// These are set before `main` begins. Later, an update may have replaced the program's file, and
// the system would report another path.
std::filesystem::path path_at_start = processes::program_of(getpid());
const std::vector<std::string> arguments_at_start = read_program_arguments();

}  // namespace

const std::filesystem::path& program_path() {
    return path_at_start;
}

void act_as_program(std::filesystem::path path) {
    path_at_start = std::move(path);
}

std::optional<std::string> environment_variable(const std::string& name) {
    const auto* value = std::getenv(name.c_str());
    return value && text::is_valid_utf8(value) ? std::optional<std::string>(value) : std::nullopt;
}

const std::vector<std::string>& program_arguments() {
    return arguments_at_start;
}

}  // namespace korvel
