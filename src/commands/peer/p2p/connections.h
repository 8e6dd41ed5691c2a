#pragma once

#include "commands/peer/p2p/state.h"

namespace desktop_lib::commands::p2p {

// Lets the user's phones in and serves them, until the node is closed.
Task<void> serve_phones(App& app, std::shared_ptr<P2pNode> node);

}  // namespace desktop_lib::commands::p2p
