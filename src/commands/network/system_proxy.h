#pragma once

#include "bridge/app.h"

// Makes the desktop use a proxy script of ours for a while, and gives back what the user had. What
// was changed stands in a journal first, so that the next start can undo it after a crash.
namespace desktop_lib::commands::system_proxy {

// Why it did not work: "foreign_proxy" (the user has one), "busy", "record_failed",
// "no_permission", "restore_failed" or "unsupported". Nothing when it did.
using Problem = std::optional<std::string>;

// These block.
Problem lease(const std::string& pac_url);
// Fine without a lease. A choice that the user has made meanwhile stays.
Problem release();

// Undoes what a crash has left. Never fails; blocks.
void undo_leftover();
// The same, on a thread of its own.
void on_start(App& app);
// Gives back what the user had, for good.
void on_exit(App& app);

}  // namespace desktop_lib::commands::system_proxy
