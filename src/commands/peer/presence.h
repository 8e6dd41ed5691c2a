#pragma once

#include "bridge/commands.h"
#include "net/http.h"

// Tells the account service every 25 seconds that this computer is there, and where phones reach
// it.
namespace desktop_lib::commands::presence {

struct PresencePayload {
    bool remote_control_enabled = false;
    bool zelvo_running = false;
    std::optional<json::Value> capabilities;

    static constexpr auto fields = std::tuple{
        json::required("remoteControlEnabled", &PresencePayload::remote_control_enabled),
        json::required("zelvoRunning", &PresencePayload::zelvo_running),
        json::optional("capabilities", &PresencePayload::capabilities),
    };
};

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
