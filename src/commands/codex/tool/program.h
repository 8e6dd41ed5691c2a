#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>

// The installed Codex program itself.
namespace desktop_lib::commands::codex {

// For short questions and orders to the program. Usually it needs less than a second, but it is
// large, and a busy computer takes its time to start it.
constexpr std::chrono::seconds time_to_answer{60};

// The executable whose models and version count: the first one that can be started, itself and not
// the script that starts it. Fails in full sentences. Blocks.
std::filesystem::path resolve_catalog_source_bin();

// What starts the tool. Where it is a script for Node.js and there is none, as version managers add
// that to the PATH of shells only, it is the program that the script would start. Blocks.
std::filesystem::path startable(const std::filesystem::path& tool);

// The version that a program prints with "--version", nothing when it prints none. Asks an
// unchanged program only once. Blocks.
std::optional<std::string> probe_version_cached(const std::filesystem::path& program);

}  // namespace desktop_lib::commands::codex
