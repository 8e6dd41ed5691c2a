#include "base/program.h"

#include <fstream>

#include "base/text.h"

namespace korvel {

namespace {

std::filesystem::path read_program_path() {
    std::error_code ignored;  // Without /proc the path stays empty.
    return std::filesystem::read_symlink("/proc/self/exe", ignored);
}

std::vector<std::string> read_program_arguments() {
    std::ifstream file("/proc/self/cmdline", std::ios::binary);
    std::vector<std::string> words;
    for (std::string word; std::getline(file, word, '\0');) words.push_back(word);
    if (!words.empty()) words.erase(words.begin());
    return words;
}

// Read before `main` begins.
std::filesystem::path path_at_start = read_program_path();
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
