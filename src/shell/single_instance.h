#pragma once

#include <functional>
#include <memory>

#include "base/descriptor.h"
#include "base/files.h"

namespace korvel::shell {

// Held by the one process that shows windows for a data folder. It ends with the process, however
// that ends.
class SingleInstance {
 public:
    // Nothing when another process holds it. That one has been told that the user starts the
    // program once more; a Failure when it does not react.
    static std::unique_ptr<SingleInstance> take(const std::filesystem::path& folder);
    ~SingleInstance();

    // Called by GLib's common event loop.
    std::function<void()> on_started_again;

    // When the program is about to end: who starts it once more from now on waits for its end.
    void stop_listening();

 private:
    SingleInstance(files::Lock lock, Descriptor socket);

    files::Lock lock_;
    Descriptor socket_;
    unsigned watch_;
};

}  // namespace korvel::shell
