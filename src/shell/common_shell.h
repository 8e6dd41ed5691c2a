#pragma once

#include "shell/call_order.h"
#include "shell/event_loop.h"
#include "shell/operations.h"
#include "shell/shell.h"

namespace korvel::shell {

// The common base of GtkShell, which shows real windows, and HeadlessShell, which has them in
// memory only. It starts and ends the program, and answers the calls of the windows' web pages.
class CommonShell : public Shell {
 public:
    int run(Handlers handlers) final;
    void exit(int status) final;
    void restart() final;

    void post(std::move_only_function<void()> job) final;

    CallOrder& calls() final { return calls_; }

    SettingsStore& settings() final { return settings_; }

 protected:
    CommonShell(Application application, EventLoop::Context context)
        : application_(std::move(application)),
          settings_(application_.data_folder),
          loop_(context),
          operations_(*this, application_,
                      [this](const std::string& event, const json::Value& payload) {
                          if (handlers_.page_event) handlers_.page_event(event, payload);
                      }) {}

    // Called before the program ends. GtkShell hides its windows here, because the end may take a
    // while.
    virtual void leave_desktop() {}
    // Starts the program again at the end of a restart. Returns only if that fails.
    virtual void start_anew() {}

    // Ends the program when the event loop can't continue. Calls the `exiting` handler first. Call
    // it on the window's thread.
    [[noreturn]] void end_at_once();

    // Answers a page's call, now or later. Call it on the window's thread.
    void serve(Call call);

    const Application& application() const { return application_; }
    const Handlers& handlers() const { return handlers_; }

 private:
    const Application application_;
    SettingsStore settings_;
    EventLoop loop_;
    Handlers handlers_;
    Operations operations_;
    CallOrder calls_{loop_};
    std::optional<int> exit_status_;
    bool restarting_ = false;
};

}  // namespace korvel::shell
