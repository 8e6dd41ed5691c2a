#include "shell/event_loop.h"

#include <glib.h>

#include "base/log.h"

namespace korvel::shell {

namespace {

using Job = std::move_only_function<void()>;

gboolean run_job(gpointer job) {
    // Exceptions must not pass through GLib, and no caller waits for this job, so only log them.
    try {
        (*static_cast<Job*>(job))();
    } catch (const std::exception& error) {
        log_line("[shell] a job on the window's thread failed: {}", error.what());
    }
    return G_SOURCE_REMOVE;
}

// Makes `context` the thread's default while this object exists, so that GLib delivers the results
// of asynchronous calls there.
struct GLibThread {
    explicit GLibThread(GMainContext* context) : context(context) {
        g_main_context_push_thread_default(context);
    }
    GLibThread(const GLibThread&) = delete;
    ~GLibThread() { g_main_context_pop_thread_default(context); }

    GMainContext* const context;
};

}  // namespace

EventLoop::EventLoop(Context context)
    : context_(context == Context::own ? g_main_context_new()
                                       : g_main_context_ref(g_main_context_default())),
      loop_(g_main_loop_new(context_.get(), false)) {}

void EventLoop::run(const std::function<void()>& first) {
    const GLibThread answers_come_here(context_.get());
    first();
    g_main_loop_run(loop_.get());
}

void EventLoop::quit() {
    // Post a job that quits, because GLib ignores g_main_loop_quit() while the loop isn't running
    // yet.
    post([this] { g_main_loop_quit(loop_.get()); });
}

void EventLoop::post(Job job) {
    add(Source(g_idle_source_new()), std::move(job));
}

void EventLoop::post_after(std::chrono::milliseconds pause, Job job) {
    add(Source(g_timeout_source_new(static_cast<guint>(pause.count()))), std::move(job));
}

void EventLoop::add(Source source, Job job) {
    g_source_set_priority(source.get(), G_PRIORITY_DEFAULT);
    g_source_set_callback(source.get(), run_job, new Job(std::move(job)),
                          [](gpointer data) { delete static_cast<Job*>(data); });
    g_source_attach(source.get(), context_.get());
}

}  // namespace korvel::shell
