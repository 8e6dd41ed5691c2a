#pragma once

#include <filesystem>
#include <optional>

#include "base/processes.h"

// The environment variables as Codex sees them. Korvel connects to the network as Codex does, so it
// takes the settings for proxies and certificates from these variables.
namespace korvel::codex_environment {

// Returns Codex's home folder: CODEX_HOME unless that is empty, else ".codex" in the user's home
// folder. Returns nothing if neither is known.
std::optional<std::filesystem::path> home();

// Returns the variables in the file ".env" of Codex's home. For Codex, they replace variables of
// the same name in its environment.
processes::Variables dotenv_variables();

// Returns a variable's value as Codex sees it, or nothing if it isn't set. A variable can also be
// set to an empty text.
std::optional<std::string> variable(const std::string& name);

}  // namespace korvel::codex_environment
