#pragma once

#include "bridge/commands.h"

namespace desktop_lib {

// Returns the commands of all features, which the application's pages can call. The build generates
// this function, `start_steps` and `exit_steps` from the features' headers: see cmake/gather.py.
const Commands& all_commands();

struct Step {
    std::string_view feature;
    void (*run)(App&);
};
// Return what the features do when the program starts and when it ends. src/application/order.txt
// defines their order.
std::vector<Step> start_steps();
std::vector<Step> exit_steps();

}  // namespace desktop_lib
