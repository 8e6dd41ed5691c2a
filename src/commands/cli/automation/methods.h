#pragma once

#include "commands/cli/automation/requests.h"

namespace desktop_lib::commands::automation {

// Carries out a request from the command `korvel`, such as "desktop.open". The caller must have
// checked that the request is authorized.
Task<Response> run_method(std::shared_ptr<Control> control, std::string method, json::Value params);

}  // namespace desktop_lib::commands::automation
