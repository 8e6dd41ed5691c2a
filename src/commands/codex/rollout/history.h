#pragma once

#include <deque>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json/outline.h"
#include "commands/codex/rollout/rollout_file.h"

// What a model gets to see of a conversation that goes on.
namespace desktop_lib::codex_rollout {

// Reasoning of this type was taken out: what Codex doesn't know doesn't count.
constexpr std::string_view hidden_reasoning = "reasonin_";

// The provider that Codex uses from this record on, if it says so.
std::optional<std::string> provider_from(const json::Outline& record);

struct History {
    struct Item {
        std::string text;      // In JSON, as requests hold it.
        std::string provider;  // Whose it is; empty where that isn't known.
    };
    std::vector<Item> items;
    // What the assistant said last before a compact form took the place of that.
    std::deque<std::string> answers_before;

    // Of the last record. Older conversations have no numbers.
    std::string time;
    std::optional<std::uint64_t> number;

    Extent extent = Extent::incomplete;
};
// As far as it can be read. Never fails. Blocks.
History history_of(const std::filesystem::path& rollout);

}  // namespace desktop_lib::codex_rollout
