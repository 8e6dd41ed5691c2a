#pragma once

#include <atomic>

namespace desktop_lib::commands::codex_host {

// Whether the user works with Codex on the command line rather than with the desktop application.
inline std::atomic<bool> CURRENT = false;

}  // namespace desktop_lib::commands::codex_host
