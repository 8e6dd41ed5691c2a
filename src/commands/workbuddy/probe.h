#pragma once

#include "commands/workbuddy/session.h"

// Lists the models that the user can choose for WorkBuddy, and tests a chosen one.
namespace desktop_lib::commands::workbuddy {

// Returns the names of the provider's models, in the provider's order.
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
// Tests a model by sending a small request to our endpoint, as WorkBuddy does.
Task<WorkBuddyProbeResult> workbuddy_probe(App& app, std::string owner_user_id, ModelBinding model);

}  // namespace desktop_lib::commands::workbuddy
