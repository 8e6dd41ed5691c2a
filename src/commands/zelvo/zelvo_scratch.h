#pragma once

#include <filesystem>

#include "bridge/commands.h"

// Folders for threads that belong to no project. Each thread has its own folder below the user's
// home folder: "Documents/Codex/2026-03-07/zelvo-…".
namespace desktop_lib::commands::zelvo_scratch {

// Returns the thread's folder. Creates the folder at the first call, and finds it again on later
// days. The message of a Failure is a full sentence. Blocks.
std::filesystem::path resolve_scratch_cwd(const std::filesystem::path& root,
                                          const std::string& thread_key);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::zelvo_scratch
