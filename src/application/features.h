#pragma once

#include "bridge/commands.h"

namespace desktop_lib {

// All commands that the features declare in their headers. The build writes this function and those
// below: see cmake/gather.py.
const Commands& all_commands();

struct Step {
    std::string_view feature;
    void (*run)(App&);
};
// The features' steps at the start and at the exit, in the order of order.txt.
std::vector<Step> start_steps();
std::vector<Step> exit_steps();

}  // namespace desktop_lib
