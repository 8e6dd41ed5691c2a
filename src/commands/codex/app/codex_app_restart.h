#pragma once

#include <filesystem>

#include "bridge/commands.h"

namespace desktop_lib::commands::codex_app_restart {

struct RestartOutcome {
    bool killed = false;  // The application was running and has ended.
    bool reconnected = false;
    std::string detail;  // For the user.

    static constexpr auto fields = std::tuple{
        json::required("killed", &RestartOutcome::killed),
        json::required("reconnected", &RestartOutcome::reconnected),
        json::required("detail", &RestartOutcome::detail),
    };
};

// Ends Codex's desktop application, opens it again and waits until it works. Throws a Failure if
// another restart is in progress. Blocks for up to a minute.
RestartOutcome restart_codex_app(const std::filesystem::path& bundle);

}  // namespace desktop_lib::commands::codex_app_restart
