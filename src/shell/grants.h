#pragma once

#include <string_view>

// What the page of each window may ask of the shell itself. The application's own commands need no
// grant.
namespace korvel::shell {

inline constexpr std::string_view operation_start = "plugin:";

// By the operation's whole name, "plugin:window|set_size".
bool may_call(std::string_view window, std::string_view operation);

// Web, mail and telephone addresses: everything that a page may have opened outside.
bool may_open(std::string_view address);

}  // namespace korvel::shell
