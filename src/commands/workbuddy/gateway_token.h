#pragma once

#include <string_view>

namespace desktop_lib::commands::workbuddy {

// How the gateway's tokens for WorkBuddy begin.
inline constexpr std::string_view gateway_token_start = "qozwb-";

}  // namespace desktop_lib::commands::workbuddy
