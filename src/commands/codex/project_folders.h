#pragma once

#include <optional>
#include <string>
#include <vector>

#include "bridge/commands.h"

namespace desktop_lib::commands::codex {

void add_project_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex
