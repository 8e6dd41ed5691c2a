#pragma once

#include "commands/peer/p2p/state.h"

namespace desktop_lib::commands::p2p {

// Accepts and serves connections from the user's phones until the node is closed.
Task<void> serve_phones(App& app, std::shared_ptr<P2pNode> node);

}  // namespace desktop_lib::commands::p2p
