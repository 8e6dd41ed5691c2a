#pragma once

#include <filesystem>
#include <string_view>

// What one service has sealed in a conversation, another refuses. Where Korvel doesn't stand
// between them, Codex itself has to leave it out. It does from the next time on that it opens the
// conversation. These block, and throw when a file can't be changed.
namespace desktop_lib::codex_rollout {

// For everybody but this provider.
void make_history_readable(const std::filesystem::path& rollout, std::string_view provider);
// Gives the provider its compact forms back, unless something was said since.
void restore_history(const std::filesystem::path& rollout);

}  // namespace desktop_lib::codex_rollout
