#pragma once

#include "commands/workbuddy/session.h"

// What the user may ask before and after choosing models.
namespace desktop_lib::commands::workbuddy {

// The models that a provider offers, in its order.
Task<std::vector<std::string>> workbuddy_models(App& app, std::string owner_user_id,
                                                std::string provider_id);

struct WorkBuddyProbeResult {
    bool ok = false;
    bool tool_call = false;
    std::string message;

    static constexpr auto fields = std::tuple{
        json::required("ok", &WorkBuddyProbeResult::ok),
        json::required("toolCall", &WorkBuddyProbeResult::tool_call),
        json::required("message", &WorkBuddyProbeResult::message),
    };
};
// Sends a small request the way WorkBuddy does.
Task<WorkBuddyProbeResult> workbuddy_probe(App& app, std::string owner_user_id, ModelBinding model);

}  // namespace desktop_lib::commands::workbuddy
