#pragma once

#include "commands/cli/automation/requests.h"

namespace desktop_lib::commands::automation {

// Carries out one call of the command line, whose right to call has been checked.
Task<Answer> run_method(std::shared_ptr<Control> control, std::string method, json::Value params);

}  // namespace desktop_lib::commands::automation
