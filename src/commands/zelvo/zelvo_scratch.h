#pragma once

#include <filesystem>

#include "bridge/commands.h"

// Folders for conversations that belong to no project: "Documents/Codex/2026-03-07/zelvo-…" in the
// user's home folder, one for each conversation.
namespace desktop_lib::commands::zelvo_scratch {

// The conversation's folder, made with its first use and found again on later days. Fails in full
// sentences. Blocks.
std::filesystem::path resolve_scratch_cwd(const std::filesystem::path& root,
                                          const std::string& thread_key);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::zelvo_scratch
