#pragma once

#include "base/files.h"

// What remains of a file's replacement when the program ends in the middle of it. Nothing else
// removes it, and it may hold a key that the user has deleted since.
namespace korvel::files {

// Removes what `write_atomic` has left in the folder, unless its program still runs.
void remove_leftovers(const Path& folder);

// Finishes or removes what a `Replacement` has left beside its target. For files whose old content
// is worth nothing once the new one exists. `is_whole` tells whether all of the content is there.
// Nobody else may write such files in that folder meanwhile.
void finish_replacement(const Path& target,
                        const std::function<bool(const std::string&)>& is_whole);

}  // namespace korvel::files
