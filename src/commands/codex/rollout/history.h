#pragma once

#include <deque>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json/outline.h"
#include "commands/codex/rollout/rollout_file.h"

// Reads the history of a thread as Codex sends it to the model.
namespace desktop_lib::codex_rollout {

// Korvel gives this type to reasoning that only another service can decrypt. Codex ignores items of
// unknown types, so this hides the reasoning.
constexpr std::string_view hidden_reasoning = "reasonin_";

// Returns the provider that Codex uses from this record on, or nothing if the record doesn't name
// one.
std::optional<std::string> provider_from(const json::Outline& record);

struct History {
    struct Item {
        std::string text;      // JSON, as in requests.
        std::string provider;  // The provider that Codex used. Empty if unknown.
    };
    std::vector<Item> items;
    // The assistant's last messages before Codex compacted the thread.
    std::deque<std::string> answers_before;

    // The time and number of the last record. In older threads, records have no numbers.
    std::string time;
    std::optional<std::uint64_t> number;

    Extent extent = Extent::incomplete;
};
// Returns as much as can be read. Never throws. Blocks.
History history_of(const std::filesystem::path& rollout);

}  // namespace desktop_lib::codex_rollout
