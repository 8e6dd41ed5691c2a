#pragma once

#include "bridge/commands.h"
#include "net/http.h"

// Tells the account service every 25 seconds that this computer is there, and where phones reach
// it.
namespace desktop_lib::commands::presence {

// What requests to the account service need, while the user is signed in.
struct AuthSnapshot {
    std::string token;
    std::string origin;

    // With the program's own headers.
    http::Headers headers() const;
};
std::optional<AuthSnapshot> auth_snapshot();

void on_start(App& app);
void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::presence
