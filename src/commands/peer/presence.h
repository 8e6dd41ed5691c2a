#pragma once

#include "bridge/commands.h"
#include "net/http.h"

// Tells the account service every 25 seconds that this computer is online, and where phones can
// reach it.
namespace desktop_lib::commands::presence {

// The token and address for requests to the account service, while the user is signed in.
struct AuthSnapshot {
    std::string token;
    std::string origin;

    // Returns the headers for requests to the account service: the token, and which program sends
    // them.
    http::Headers headers() const;
};
std::optional<AuthSnapshot> auth_snapshot();

void on_start(App& app);
void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::presence
