#pragma once

#include "bridge/commands.h"
#include "commands/cli/automation/control.h"

// Requests from the command `korvel` that only the page in Korvel's window can carry out, because
// they need the signed-in user. The page accepts such a request, does the work and returns the
// result. The command waits until then.
namespace desktop_lib::commands::automation {

// A response to the command line. Its body is {"result": …} or {"error": …}.
struct Response {
    int status = 200;
    json::Value body;
};
json::Value error_body(std::string text);

// Returns whether there is a page that accepts requests.
bool page_ready();

// Lets the page carry out a request and waits for the result, for two minutes at most.
Task<Response> run_on_page(std::shared_ptr<Control> control, std::string id, std::string method,
                           json::Value params);

// Ends all waiting requests. Their callers get an error message that contains the reason.
void cancel_pending(Control& control, const std::string& reason);

void add_request_commands(Commands& commands);

}  // namespace desktop_lib::commands::automation
