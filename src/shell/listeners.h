#pragma once

#include <string>
#include <string_view>

// Which events the pages listen to, so that those that cost something are not made for nobody.
// Callable from any thread.
namespace korvel::shell::listeners {

void add(const std::string& event);
void remove(const std::string& event);

// Without pages that say what they listen to, everything may be heard.
bool any(std::string_view event);

}  // namespace korvel::shell::listeners
