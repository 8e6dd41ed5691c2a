#include "base/program.h"

namespace korvel {

namespace {

std::filesystem::path read_program_path() {
    std::error_code ignored;  // Without /proc the path stays empty.
    return std::filesystem::read_symlink("/proc/self/exe", ignored);
}

// Read before `main` begins.
const std::filesystem::path path_at_start = read_program_path();

}  // namespace

const std::filesystem::path& program_path() {
    return path_at_start;
}

}  // namespace korvel
