#pragma once

#include "bridge/commands.h"

// Lets relay services use ChatGPT accounts. accounts.h keeps the accounts, sign_in.h adds new ones,
// and quota.h shows how much they may still be used.
namespace desktop_lib::commands::provider_oauth {

// Reads the accounts and begins to keep their tokens fresh. Never throws.
void on_start(App& app);
// Waits until tokens that are being renewed have arrived, at most 35 seconds.
void on_exit(App& app);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::provider_oauth
