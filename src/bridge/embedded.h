#pragma once

#include <string_view>

namespace desktop_lib {

// A file that the program carries inside itself. Features keep theirs in a folder "embedded"; each
// has a name of its own.
std::string_view embedded_file(std::string_view name);

}  // namespace desktop_lib
