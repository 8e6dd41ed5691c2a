#pragma once

#include "base/files.h"

// Functions for the temporary files that remain if a program ends while it replaces a file. Nothing
// else removes them, and they may contain an API key that the user has deleted since.
namespace korvel::files {

// Removes the temporary files of `write_atomic` from the folder, unless the program that writes
// them is still running.
void remove_leftovers(const Path& folder);

// Looks for the temporary file that an interrupted replacement has left beside `target`. If this
// file is newer than `target` and `is_whole` returns true for its content, renames it to `target`.
// Otherwise, deletes it.
//
// Use this only if the old content is worthless once there is new content, and while no other
// program replaces files in the folder of `target`.
void finish_replacement(const Path& target,
                        const std::function<bool(const std::string&)>& is_whole);

}  // namespace korvel::files
