#pragma once

#include "base/files.h"

// Functions for the temporary files that remain if a program ends while it replaces a file. Nothing
// else removes them, and they may contain a key that the user has deleted since.
namespace korvel::files {

// Removes the temporary files of `write_atomic` from the folder, unless the program that writes
// them is still running.
void remove_leftovers(const Path& folder);

// Looks for a new file that a Replacement has left beside its target. If it is newer than the
// target and `is_whole` returns true for its content, it replaces the target. Otherwise, it is
// deleted. Only for targets whose old content is worthless once there is new content, and while no
// other program replaces files in that folder.
void finish_replacement(const Path& target,
                        const std::function<bool(const std::string&)>& is_whole);

}  // namespace korvel::files
