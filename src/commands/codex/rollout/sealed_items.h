#pragma once

#include <deque>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/outline.h"

// A conversation holds things that only the service can read that wrote them: the model's reasoning
// and compact forms of what has grown too long. Codex sends them along with every request, and any
// other service refuses the whole request for them.
namespace desktop_lib::codex_rollout {

// Whether the item stands for a part of the conversation that has grown too long.
bool is_compact_form(const json::Outline::Place& item);
// What any service can read in place of an item, in JSON: empty when nothing is left of it. Nothing
// when the item can stay. `answers` are the assistant's from the time that a compact form is about.
std::optional<std::string> readable(const json::Outline::Place& item,
                                    const std::deque<std::string>& answers);

// Where a service makes no compact forms, its model writes a summary, which stands in the place of
// one: for every service, or for DeepSeek alone.
constexpr std::string_view summary_start = "korvel:summary:v1:",
                           deepseek_summary_start = "korvel:deepseek-compaction:v1:";
std::string seal_summary(const std::string& summary, std::string_view start);
// Nothing when this is something else, or damaged.
std::optional<std::string> sealed_summary(std::string_view text);

// How a model is told of a summary.
json::Value checkpoint(std::string_view summary);
json::Value user_message(std::string text);

}  // namespace desktop_lib::codex_rollout
