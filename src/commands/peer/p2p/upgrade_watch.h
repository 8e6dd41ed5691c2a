#pragma once

#include "commands/peer/p2p/state.h"

namespace desktop_lib::commands::p2p {

// A look at a connection; nothing once it is closed.
using Look = std::function<std::optional<telemetry::LinkSnapshot>()>;

// Watches a connection that has not begun on a direct path, and tells pages when it has moved to
// one, or after half a minute where it has stayed.
Task<void> watch_upgrade(App& app, std::string peer, Look look, std::uint64_t connect_ms);

}  // namespace desktop_lib::commands::p2p
