#pragma once

#include <string_view>

#include "base/descriptor.h"
#include "base/files.h"

// Who may change Codex's configuration.
namespace desktop_lib::commands::codex_lock {

// Held by whoever edits "config.toml", among all programs and threads: a folder in Codex home with
// a file that tells people who made it. What a program that died has left is taken over after
// two seconds, or after a minute where nobody can tell. The thread that holds it can't take it
// again.
class ConfigLock {
 public:
    // Waits up to five seconds for others. `who` names the writer. Fails in full sentences.
    static ConfigLock acquire(const files::Path& codex_home, std::string_view who);
    ConfigLock(const ConfigLock&) = delete;
    ~ConfigLock();

    // To be called right before writing. A writer that stood still for a minute, say because the
    // computer slept, may have been taken for dead: then this fails, and nothing may be written.
    // While the result lives, nobody takes the lock over.
    files::Lock confirm() const;

 private:
    ConfigLock(files::Path codex_home, std::string_view who);
    bool is_ours() const;

    const files::Path codex_home_, folder_;
    // Open as long as we hold the lock: shows whether somebody has deleted it.
    Descriptor owner_file_;
};

}  // namespace desktop_lib::commands::codex_lock
