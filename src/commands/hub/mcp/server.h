#pragma once

#include <iosfwd>

#include "base/json/json.h"

// The tools through which an agent asks the user's teammates: a server of the Model Context
// Protocol, one JSON message on a line. Codex starts it and speaks with it over standard input and
// output.
namespace desktop_lib::hub_mcp {

// Answers one message after the other until the input ends.
void run_stdio();

// The tools' names, in the order in which clients see them.
inline constexpr std::array tool_names = {"list_teammates", "ask_teammate", "get_teammate_query"};

}  // namespace desktop_lib::hub_mcp
