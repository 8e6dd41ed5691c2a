#pragma once

#include <chrono>
#include <string>

// Questions to the team's knowledge roles. A person may have to approve an answer, so it can take
// longer than anybody wants to wait.
namespace desktop_lib::hub_mcp {

// Both give the text for the agent: the answer, or how to get it later. They fail with a sentence
// for the agent, and block: at most 30 seconds and what the requests take.

std::string submit_query(const std::string& source_id, const std::string& question,
                         std::chrono::seconds wait);
std::string wait_for_query(const std::string& id, std::chrono::seconds wait);

}  // namespace desktop_lib::hub_mcp
