#pragma once

#include <optional>

#include "base/files.h"

namespace desktop_lib::commands::codex_transfer {

// A private temporary folder for packages and their content. The destructor deletes it.
class Staging {
 public:
    // Throws a Failure if the program is ending.
    Staging();
    const std::filesystem::path& path() const { return folder_.path(); }

 private:
    files::TemporaryFolder folder_;
    std::optional<files::Lock> lock_;  // shows other processes that the folder is in use
};

// Call this when the program ends. Deletes this process's temporary folders, even those in use, and
// prevents new ones.
void close_stagings();

// Deletes the temporary folders that killed processes have left.
void delete_abandoned_stagings();

}  // namespace desktop_lib::commands::codex_transfer
