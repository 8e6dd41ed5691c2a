#pragma once

#include <string_view>

namespace desktop_lib {

// Returns the content of a file that is built into the program. Features keep such files in a
// folder "embedded". Each of these files needs a different name.
std::string_view embedded_file(std::string_view name);

}  // namespace desktop_lib
