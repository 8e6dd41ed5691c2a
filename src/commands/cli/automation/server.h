#pragma once

#include "commands/cli/automation/control.h"

// The server on this computer through which agents and scripts reach the running application.
// Callers need its token, which is new at every start. The token is in a file that only the user
// can read.
namespace desktop_lib::commands::automation {

// The path of "cli-endpoint.json", which has the port and the token, and exists while the server
// runs.
std::filesystem::path endpoint_file(App& app);

// Starts the server if it isn't running. Throws a Failure that the user can read. Blocks.
void start_server(App& app);

// Stops the server. All waiting requests get an answer, but this doesn't wait until the callers
// have received it. Never fails.
void shutdown(App& app);

}  // namespace desktop_lib::commands::automation
