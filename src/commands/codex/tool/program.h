#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>

// The installed Codex program itself.
namespace desktop_lib::commands::codex {

// The time limit for short commands of the program. Usually they take less than a second, but the
// program is large, and a busy computer may take a long time to start it.
constexpr std::chrono::seconds time_to_answer{60};

// Returns the Codex program that we ask for its models and version: the first one that can be
// started, but not a script that starts it. Throws a Failure with a message for the user. Blocks.
std::filesystem::path resolve_catalog_source_bin();

// Returns what to run to start Codex's command-line tool. Usually that is `tool` itself. If `tool`
// is npm's script, which needs Node.js, but Korvel can't find Node.js, returns the program that the
// script would start. Blocks.
std::filesystem::path startable(const std::filesystem::path& tool);

// Returns the version that a program prints, if any. Runs the program only if it has changed since
// the last call. Blocks.
std::optional<std::string> probe_version_cached(const std::filesystem::path& program);

}  // namespace desktop_lib::commands::codex
