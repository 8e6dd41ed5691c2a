#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/json/records.h"

// Makes sure that Codex can reach Korvel's port on this computer. If the environment names a proxy,
// Codex sends everything there, even conversations and the port's token, unless NO_PROXY contains
// the port's address, "127.0.0.1".
namespace desktop_lib::commands::codex {

using namespace korvel;

// Returns the variables that a Codex started by us needs: NO_PROXY with our address and the user's
// own exceptions.
std::map<std::string, std::optional<std::string>> loopback_variables();
// Lines of a shell script that set the same variables. Use them if a shell starts Codex, because
// its environment may differ from ours.
extern const std::string_view loopback_script;

// What the user has to do if Codex sends requests for Korvel's port to a proxy: add `line` to
// `file`.
struct CodexDetour {
    std::string file, line;

    static constexpr auto fields = std::tuple{
        json::required("file", &CodexDetour::file),
        json::required("line", &CodexDetour::line),
    };
};
// Looks for a Codex that sends requests for Korvel's port to a proxy. Returns how the user can
// correct that, or nothing if there is no such Codex.
std::optional<CodexDetour> codex_detour();

}  // namespace desktop_lib::commands::codex
