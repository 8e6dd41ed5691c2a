#pragma once

#include <set>

#include "shell/shell.h"

namespace korvel::shell {

// Runs the operations that the window shell (src/shell) offers to the windows' pages, such as
// "plugin:store|get", which reads a setting. Used on the window's thread.
class Operations {
 public:
    Operations(Shell& shell, const Application& application,
               std::function<void(const std::string& event, const json::Value& payload)> on_event)
        : shell(shell), application(application), on_event(std::move(on_event)) {}

    // Answers the call, now or later. Rejects it if the page of the calling window may not use the
    // operation (grants.h).
    void run(const Call& call);

    // The members below are only for the operations in operations.cpp.
    Shell& shell;
    const Application& application;
    const std::function<void(const std::string& event, const json::Value& payload)> on_event;
    std::set<std::string> saved_at_once;  // Settings files that are saved after each change.
};

}  // namespace korvel::shell
