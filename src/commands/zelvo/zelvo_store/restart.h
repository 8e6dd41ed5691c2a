#pragma once

#include "commands/zelvo/zelvo_store/store.h"

namespace desktop_lib::commands::zelvo_store {

// Settles what the application was doing when it ended. Nobody knows how far an operation had come,
// so it is neither run again nor called failed: it becomes indeterminate, and the work behind it
// waits for the user. Gives how many there were.
std::uint64_t reconcile_after_restart(const Store& store);

}  // namespace desktop_lib::commands::zelvo_store
