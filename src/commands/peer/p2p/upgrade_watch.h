#pragma once

#include "commands/peer/p2p/state.h"

namespace desktop_lib::commands::p2p {

// Returns the current state of a connection, or nothing once it is closed.
using ReadLink = std::function<std::optional<telemetry::LinkSnapshot>()>;

// Watches a connection that didn't start on a direct path. Sends pages an event when the connection
// has moved to a direct path. If it hasn't after half a minute, the event says which path it uses.
Task<void> watch_upgrade(App& app, std::string peer, ReadLink read_link, std::uint64_t connect_ms);

}  // namespace desktop_lib::commands::p2p
