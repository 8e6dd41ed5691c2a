#pragma once

#include <string_view>

namespace desktop_lib {

// Returns a file that is built into the program. Features keep such files in a folder "embedded";
// no two of them may have the same name.
std::string_view embedded_file(std::string_view name);

}  // namespace desktop_lib
