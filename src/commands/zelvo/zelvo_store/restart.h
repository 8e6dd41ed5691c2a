#pragma once

#include "commands/zelvo/zelvo_store/store.h"

namespace desktop_lib::commands::zelvo_store {

// Settles operations that were running when the application ended. Nobody knows how far they had
// come, so they are neither run again nor reported as failed, but become "indeterminate". Later
// operations in the same threads wait until the user lets them continue. Returns how many were
// running.
std::uint64_t reconcile_after_restart(const Store& store);

}  // namespace desktop_lib::commands::zelvo_store
