#pragma once

#include "bridge/commands.h"

namespace desktop_lib {

// What the features declare in their headers; the build gathers it, see cmake/gather.py.
const Commands& all_commands();

struct Step {
    std::string_view feature;
    void (*run)(App&);
};
// In the order of order.txt.
std::vector<Step> start_steps();
std::vector<Step> exit_steps();

}  // namespace desktop_lib
