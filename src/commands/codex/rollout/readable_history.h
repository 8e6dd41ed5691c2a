#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// Changes rollout files so that another service accepts the thread. A service refuses requests with
// items that another one has sealed (see sealed_items.h). While the service is on, the proxy
// replaces them in requests. While it is off, only Codex can leave them out, and it does so once it
// has opened the changed files. These functions block, and throw if a file can't be changed.
namespace desktop_lib::codex_rollout {

// Hides or replaces everything that the service of `provider` has sealed.
void make_history_readable(const std::filesystem::path& rollout, std::string_view provider);
// Brings back the compact forms that make_history_readable has replaced, because the thread returns
// to the service that can read them.
void restore_history(const std::filesystem::path& rollout);

// Makes Codex continue the thread with this provider and model, also after it has rebuilt its
// database from the rollout files, as new versions of Codex do. Call this only while Codex has the
// thread closed.
void change_settings(const std::filesystem::path& rollout, std::string_view provider,
                     const std::optional<std::string>& model);

}  // namespace desktop_lib::codex_rollout
