#pragma once

#include <string_view>

#include "base/files.h"

// Who may change Codex's configuration.
namespace desktop_lib::commands::codex_lock {

// Held by whoever edits "config.toml", among all programs and threads. Korvel's own writers are
// kept apart by the system, which lets go of whoever dies. For others there is a folder in Codex
// home with a file that tells people who made it; one that a dead program has left is taken over at
// once, or after a minute where its number has gone to another. The thread that holds it can't take
// it again.
class ConfigLock {
 public:
    // Waits up to five seconds for others. `who` names the writer. Fails in full sentences.
    ConfigLock(const files::Path& codex_home, std::string_view who);
    ConfigLock(const ConfigLock&) = delete;
    ~ConfigLock();

 private:
    const files::Path folder_;
    files::Lock alone_;
};

}  // namespace desktop_lib::commands::codex_lock
