#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// What one service has sealed in a conversation, another refuses. Where Korvel doesn't stand
// between them, Codex itself has to leave it out. It does from the next time on that it opens the
// conversation. These block, and throw when a file can't be changed.
namespace desktop_lib::codex_rollout {

// For everybody but this provider.
void make_history_readable(const std::filesystem::path& rollout, std::string_view provider);
// Gives the provider its compact forms back.
void restore_history(const std::filesystem::path& rollout);

// Lets the conversation go on with this provider. Codex takes it from there when it builds its
// database anew, as new versions of it do. To be called when Codex has the conversation closed.
void change_settings(const std::filesystem::path& rollout, std::string_view provider,
                     const std::optional<std::string>& model);

}  // namespace desktop_lib::codex_rollout
