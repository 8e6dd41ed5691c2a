#pragma once

#include <string_view>

// The window shell (src/shell) offers some operations to the windows' pages, such as resizing a
// window. These functions decide which of them each page may call. The commands of Korvel's
// features aren't restricted here.
namespace korvel::shell {

inline constexpr std::string_view operation_start = "plugin:";

// Returns whether the window's page may call an operation, given by its whole name:
// "plugin:window|set_size".
bool may_call(std::string_view window, std::string_view operation);

// Returns whether a page may have the address opened by another program: only web, mail and
// telephone addresses.
bool may_open(std::string_view address);

}  // namespace korvel::shell
