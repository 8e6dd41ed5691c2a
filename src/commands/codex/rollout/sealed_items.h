#pragma once

#include <deque>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/outline.h"

// Sealed items are encrypted parts of a thread. Only the service that made them can decrypt them.
// They are the model's reasoning, and compact forms, which replace the older part of a long thread.
// Codex sends them with every request, and any other service refuses such a request.
namespace desktop_lib::codex_rollout {

// Returns whether the item is a compact form.
bool is_compact_form(const json::Outline::Place& item);
// Returns what any service can read instead of the item, as JSON. The text is empty if the item has
// to be left out. Returns nothing if the item can stay. `answers` are the assistant's last messages
// before a compact form; its replacement quotes them.
std::optional<std::string> readable(const json::Outline::Place& item,
                                    const std::deque<std::string>& answers);

// If a service makes no compact forms, the proxy lets the model write a summary, and gives it to
// Codex as a compact form that begins with one of these texts. Every service can use the first
// kind, only DeepSeek the second.
constexpr std::string_view summary_start = "korvel:summary:v1:",
                           deepseek_summary_start = "korvel:deepseek-compaction:v1:";
std::string seal_summary(const std::string& summary, std::string_view start);
// Returns the summary in such a compact form, or nothing if it is another service's or damaged.
std::optional<std::string> sealed_summary(std::string_view text);

// Returns a message that gives the summary to a model.
json::Value checkpoint(std::string_view summary);
json::Value user_message(std::string text);

}  // namespace desktop_lib::codex_rollout
