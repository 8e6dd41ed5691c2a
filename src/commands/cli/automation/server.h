#pragma once

#include "commands/cli/automation/control.h"

// The server on loopback through which agents and scripts on this computer reach the running
// application. Who may call it knows the token, which is new at every start and stands in a file
// that only the user can read.
namespace desktop_lib::commands::automation {

// "cli-endpoint.json"; exists while the server runs.
std::filesystem::path endpoint_file(App& app);

// Fine when it runs already. Fails with a sentence for the user. Blocks.
void start_server(App& app);

// Everything that waits gets its answer; does not wait for the callers to read it. Never fails.
void shutdown(App& app);

}  // namespace desktop_lib::commands::automation
