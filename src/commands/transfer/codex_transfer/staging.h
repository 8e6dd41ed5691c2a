#pragma once

#include <optional>

#include "base/files.h"

namespace desktop_lib::commands::codex_transfer {

// A private folder for conversations on their way, deleted with this object.
class Staging {
 public:
    // Fails when the program ends.
    Staging();
    const std::filesystem::path& path() const { return folder_.path(); }

 private:
    files::TemporaryFolder folder_;
    std::optional<files::Lock> lock_;  // tells that somebody still needs it
};

// When the program ends: deletes those that are still in use, since nobody would do it later.
void close_stagings();

// What a program that was killed has left behind.
void delete_abandoned_stagings();

}  // namespace desktop_lib::commands::codex_transfer
