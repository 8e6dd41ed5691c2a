#pragma once

#include <deque>
#include <filesystem>
#include <string>
#include <vector>

// What a model gets to see of a conversation that goes on.
namespace desktop_lib::codex_rollout {

struct History {
    std::vector<std::string> items;  // In JSON, as requests hold them.
    // What the assistant said last before a compact form took the place of that.
    std::deque<std::string> answers_before;
};
// As far as it can be read. Never fails. Blocks.
History history_of(const std::filesystem::path& rollout);

}  // namespace desktop_lib::codex_rollout
