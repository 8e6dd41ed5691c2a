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

// Returns whether the item is a compact form, which replaces the older part of a long thread.
bool is_compact_form(const json::Outline::Place& item);
// Returns what to send to a service that can't decrypt the item, as JSON. The text is empty if the
// item has to be left out. Returns nothing if the item can stay. If the item replaces the older
// part of the thread, the result may quote `answers`, the assistant's last messages from that part.
std::optional<std::string> readable(const json::Outline::Place& item,
                                    const std::deque<std::string>& answers);

// Some services can't compact a long thread. For these, Korvel's proxy lets the model write a
// summary, and gives it to Codex as an item that begins with one of these texts. Every service can
// use the first kind of summary, but only DeepSeek can use the second.
constexpr std::string_view summary_start = "korvel:summary:v1:",
                           deepseek_summary_start = "korvel:deepseek-compaction:v1:";
std::string seal_summary(const std::string& summary, std::string_view start);
// Returns the summary in a text that `seal_summary` has made. Returns nothing if the text is
// damaged or comes from another service.
std::optional<std::string> sealed_summary(std::string_view text);

// Returns a message that gives the summary of an earlier part of the thread to a model.
json::Value checkpoint(std::string_view summary);
json::Value user_message(std::string text);

}  // namespace desktop_lib::codex_rollout
