#pragma once

#include <functional>
#include <memory>

#include "base/descriptor.h"
#include "base/files.h"

namespace korvel::shell {

// A lock on a data folder. Only the process that holds it may show windows. The lock is released
// when the process ends, even after a crash.
class SingleInstance {
 public:
    // Takes the lock on the folder. If another process holds it, tells that process that the user
    // has started the program again, and returns null. Throws a Failure if the other process
    // doesn't answer.
    static std::unique_ptr<SingleInstance> take(const std::filesystem::path& folder);
    ~SingleInstance();

    // Called on the window's thread when the user starts the program again.
    std::function<void()> on_started_again;

    // Call this when the program is about to end. An instance that is started afterwards waits
    // until this one has ended.
    void stop_listening();

 private:
    SingleInstance(files::Lock lock, Descriptor socket);

    files::Lock lock_;
    Descriptor socket_;
    unsigned watch_;
};

}  // namespace korvel::shell
