#pragma once

#include <functional>
#include <string>

// What ./dev bench measures: each subject has a file of its own and its function here.
namespace korvel::bench {

// Repeats the work for about a second and prints a line: the median of all runs, and how long the
// slowest twentieth takes at least.
void measure(const std::string& what, const std::function<void()>& work);

void chat_packages();
void codex_config();
void json_values();
void model_proxy();
void zelvo_store();
void zelvo_threads();

}  // namespace korvel::bench
