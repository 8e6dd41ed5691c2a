#pragma once

#include <string>
#include <string_view>

// Which events the pages listen to, so that costly events are created only if a page wants them.
// Callable from any thread.
namespace korvel::shell::listeners {

void add(const std::string& event);
void remove(const std::string& event);

// Returns whether a page may be listening to the event. Always true until the first call of `add`,
// because tests without real windows never call `add`, but need all events.
bool any(std::string_view event);

}  // namespace korvel::shell::listeners
