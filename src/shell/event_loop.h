#pragma once

#include <chrono>
#include <functional>

#include "shell/gobject.h"

namespace korvel::shell {

// The event loop of the window's thread. It is also GLib's main loop, so D-Bus and GTK call back on
// this thread.
class EventLoop {
 public:
    // Which of GLib's main contexts the loop uses. GTK needs the common one. A loop without GTK has
    // its own.
    enum class Context { own, common };

    explicit EventLoop(Context context);

    // Runs the loop on the calling thread until `quit` is called. Calls `first` before all posted
    // jobs. If `first` throws an exception, `run` passes it on to the caller.
    void run(const std::function<void()>& first);
    // Ends the loop after the jobs that were posted before. Callable from any thread.
    void quit();

    // Runs the job later on the loop's thread, in the order of the calls. If the loop ends first,
    // the job never runs. Callable from any thread.
    void post(std::move_only_function<void()> job);
    void post_after(std::chrono::milliseconds pause, std::move_only_function<void()> job);

 private:
    using Source = Reference<GSource, g_source_unref>;
    void add(Source source, std::move_only_function<void()> job);

    const Reference<GMainContext, g_main_context_unref> context_;
    const Reference<GMainLoop, g_main_loop_unref> loop_;
};

}  // namespace korvel::shell
