#pragma once

#include "bridge/commands.h"

// ChatGPT accounts as relay services: accounts.h keeps them, sign_in.h brings new ones, quota.h
// tells what is left of their usage.
namespace desktop_lib::commands::provider_oauth {

// Reads the accounts and keeps them fresh from now on. Never fails.
void on_start(App& app);
// For the end of the program: waits a moment for tokens that are being renewed.
void on_exit(App& app);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::provider_oauth
