#pragma once

#include <set>

#include "shell/shell.h"

namespace korvel::shell {

// Runs the shell's own operations for the pages: "plugin:store|get". On the window's thread.
class Operations {
 public:
    Operations(Shell& shell, const Application& application,
               std::function<void(const std::string& event, const json::Value& payload)> on_event)
        : shell(shell), application(application), on_event(std::move(on_event)) {}

    // Answers the call, now or later. Refuses what the calling window has no grant for.
    void run(const Call& call);

    // The rest is for the operations themselves.
    Shell& shell;
    const Application& application;
    const std::function<void(const std::string& event, const json::Value& payload)> on_event;
    std::set<std::string> saved_at_once;  // The settings files that pages never save themselves.
};

}  // namespace korvel::shell
