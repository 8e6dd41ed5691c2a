#pragma once

#include "bridge/commands.h"
#include "commands/cli/automation/control.h"

// Requests that only the page can carry out, for the user who is signed in there: it takes on each
// one, does the work with its ordinary commands and hands over the outcome, for which the caller
// waits.
namespace desktop_lib::commands::automation {

// What the command line gets to read: {"result": …} or {"error": …}.
struct Answer {
    int status = 200;
    json::Value body;
};
json::Value error_body(std::string text);

// Whether there is a page that takes requests.
bool controller_ready();

// Waits for the page, at most two minutes.
Task<Answer> hand_off(std::shared_ptr<Control> control, std::string id, std::string method,
                      json::Value params);

// Ends all requests that wait. The reason becomes part of what their callers read.
void cancel_pending(Control& control, const std::string& reason);

void add_request_commands(Commands& commands);

}  // namespace desktop_lib::commands::automation
