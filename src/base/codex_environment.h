#pragma once

#include <filesystem>
#include <optional>

#include "base/processes.h"

// The environment as Codex sees it. Korvel takes Codex's ways out of this computer, so what stands
// there about proxies and certificates counts for both.
namespace korvel::codex_environment {

// Codex's home: CODEX_HOME unless that is empty, else ".codex" in the user's home folder. Nothing
// when there is neither.
std::optional<std::filesystem::path> home();

// The variables in the file ".env" of that home. Codex takes them in place of the session's.
processes::Variables settings();

// What Codex finds under a name. Nothing when it finds none, which is not the same as an empty
// text.
std::optional<std::string> variable(const std::string& name);

}  // namespace korvel::codex_environment
