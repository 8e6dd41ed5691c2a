#pragma once

#include <iosfwd>

#include "base/json/json.h"

// The tools with which an agent asks questions to the user's team. They are a server of the Model
// Context Protocol (MCP). Codex starts this server, and exchanges JSON messages with it over
// standard input and output, one on each line.
namespace desktop_lib::hub_mcp {

// Answers one message after the other until the input ends.
void run_stdio();

// The tools' names, in the order in which clients see them.
inline constexpr std::array tool_names = {"list_teammates", "ask_teammate", "get_teammate_query"};

}  // namespace desktop_lib::hub_mcp
