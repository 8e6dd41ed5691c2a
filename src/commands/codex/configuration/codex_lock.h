#pragma once

#include <string_view>

#include "base/files.h"

// The lock for changes of Codex's configuration.
namespace desktop_lib::commands::codex_lock {

// An exclusive lock on Codex's "config.toml", held during each edit. It consists of a system lock,
// which ends with the process that holds it, and a folder in Codex's home folder, which tells other
// programs (and older versions of Korvel) that the file is locked. If a program has ended and left
// its folder behind, the next writer replaces the folder: at once, or after a minute if another
// process has got the ended program's process id. A thread must not take the lock twice.
class ConfigLock {
 public:
    // Waits up to five seconds for other writers. `who` names this writer in the lock. The message
    // of a Failure is a full sentence for the user.
    ConfigLock(const files::Path& codex_home, std::string_view who);
    ConfigLock(const ConfigLock&) = delete;
    ~ConfigLock();

 private:
    const files::Path folder_;
    files::Lock alone_;
};

}  // namespace desktop_lib::commands::codex_lock
