#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// Changes a thread's rollout files so that another model service can continue the thread. Services
// encrypt some items, such as the model's reasoning, and refuse requests with items that another
// service has encrypted. While Korvel's service is on, its proxy replaces such items in Codex's
// requests. Before Codex uses another service directly, they have to be replaced in the files.
// These functions block, and throw if a file can't be changed.
namespace desktop_lib::codex_rollout {

// Hides or replaces everything that the service of `provider` has encrypted.
void make_history_readable(const std::filesystem::path& rollout, std::string_view provider);
// Brings back the encrypted items that make_history_readable has replaced, except for reasoning.
// Call this when the thread returns to the service that can decrypt them.
void restore_history(const std::filesystem::path& rollout);

// Makes Codex continue the thread with this provider and model, also after it has rebuilt its
// database from the rollout files, as new versions of Codex do. Call this only while Codex has the
// thread closed.
void change_settings(const std::filesystem::path& rollout, std::string_view provider,
                     const std::optional<std::string>& model);

}  // namespace desktop_lib::codex_rollout
