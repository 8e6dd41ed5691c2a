#pragma once

#include <chrono>
#include <string>

// Questions that an agent asks about the knowledge of the user's team. Some answers must first be
// approved by a person, which can take very long.
namespace desktop_lib::hub_mcp {

// Both return a text for the agent: the answer, or how to get it later. They throw a Failure that
// the agent can read. They block for up to 30 seconds, plus the time that the requests take.

std::string submit_query(const std::string& source_id, const std::string& question,
                         std::chrono::seconds wait);
std::string wait_for_query(const std::string& id, std::chrono::seconds wait);

}  // namespace desktop_lib::hub_mcp
