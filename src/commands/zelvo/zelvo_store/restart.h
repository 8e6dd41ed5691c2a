#pragma once

#include "commands/zelvo/zelvo_store/store.h"

namespace desktop_lib::commands::zelvo_store {

// Call this when Korvel starts. Operations that were still running when Korvel last ended become
// "indeterminate", because nobody knows how far they had come. They are neither run again nor
// reported as failed. Later operations in the same threads wait until the user lets them continue.
// Returns how many operations were running.
std::uint64_t reconcile_after_restart(const Store& store);

}  // namespace desktop_lib::commands::zelvo_store
