#pragma once

#include <functional>
#include <string>

// The measurements that ./dev bench runs. Each subject has its own file and a function here.
namespace korvel::bench {

// Repeats `work` for about a second, then prints the median time of a run, and the time that 95 %
// of the runs don't exceed.
void measure(const std::string& what, const std::function<void()>& work);

void chat_packages();
void codex_config();
void json_values();
void model_proxy();
void zelvo_store();
void zelvo_threads();

}  // namespace korvel::bench
