#pragma once

#include <chrono>
#include <functional>

#include "shell/gobject.h"

namespace korvel::shell {

// The loop of the window's thread. It also serves GLib, so that D-Bus and GTK answer there.
class EventLoop {
 public:
    // GTK works with GLib's common context; a loop without windows has one of its own.
    enum class Context { own, common };

    explicit EventLoop(Context context);

    // Runs on the calling thread until `quit`. `first` runs before all posted jobs; what it throws
    // comes out here.
    void run(const std::function<void()>& first);
    // From any thread. The jobs posted before still run.
    void quit();

    // From any thread: runs the job on the loop's thread, later and in order. A job that is still
    // waiting when the loop ends never runs.
    void post(std::move_only_function<void()> job);
    void post_after(std::chrono::milliseconds pause, std::move_only_function<void()> job);

 private:
    using Source = Reference<GSource, g_source_unref>;
    void add(Source source, std::move_only_function<void()> job);

    const Reference<GMainContext, g_main_context_unref> context_;
    const Reference<GMainLoop, g_main_loop_unref> loop_;
};

}  // namespace korvel::shell
