#pragma once

#include "bridge/app.h"

// Makes the desktop (GNOME's settings) use a proxy script of ours for a while, then restores the
// user's setting. A journal keeps the user's setting meanwhile, so that the next start can restore
// it after a crash.
namespace desktop_lib::commands::system_proxy {

// Why a call failed: "foreign_proxy" (the user already has a proxy), "busy", "record_failed",
// "no_permission", "restore_failed" or "unsupported". Nothing if the call succeeded.
using Problem = std::optional<std::string>;

// Makes the desktop use the script at this address. Blocks.
Problem lease(const std::string& pac_url);
// Ends the lease and restores the user's setting, unless the user has changed it meanwhile. Does
// nothing without a lease. Blocks.
Problem release();

// Restores the user's setting after a crash of the last run. Never throws. Blocks.
void undo_leftover();
// Calls `undo_leftover` on a new thread.
void on_start(App& app);
// Like `release`, but also refuses new leases.
void on_exit(App& app);

}  // namespace desktop_lib::commands::system_proxy
