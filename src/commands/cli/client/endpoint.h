#pragma once

#include "base/json/records.h"

namespace desktop_lib::automation_cli {

// How to reach the running application, which stores this in a file that only the user can read.
struct Endpoint {
    std::uint16_t port = 0;
    std::string token;

    static constexpr auto fields = std::tuple{
        json::required("port", &Endpoint::port),
        json::required("token", &Endpoint::token),
    };
};

// The Codex commands that the application's log distinguishes. It records all others as "CLI".
inline constexpr std::array logged_codex_commands = {"exec", "resume", "review", "app-server"};
inline constexpr auto other_codex_command = "CLI";

}  // namespace desktop_lib::automation_cli
