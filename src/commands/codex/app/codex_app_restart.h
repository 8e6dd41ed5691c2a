#pragma once

#include <filesystem>

#include "bridge/commands.h"

namespace desktop_lib::commands::codex_app_restart {

struct RestartOutcome {
    bool killed = false;  // It ran, and has been ended.
    bool reconnected = false;
    std::string detail;  // For the user.

    static constexpr auto fields = std::tuple{
        json::required("killed", &RestartOutcome::killed),
        json::required("reconnected", &RestartOutcome::reconnected),
        json::required("detail", &RestartOutcome::detail),
    };
};

// Ends Codex's desktop application, opens it again and waits until it works. One at a time. Blocks
// for up to half a minute.
RestartOutcome restart_codex_app(const std::filesystem::path& bundle);

}  // namespace desktop_lib::commands::codex_app_restart
