#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/json/records.h"

// Codex's way to Korvel's port on this machine. Where the environment names a proxy, Codex sends
// everything there, conversations and the port's token too, unless the exceptions name the address
// itself.
namespace desktop_lib::commands::codex {

using namespace korvel;

// What a Codex that we start needs in its environment: ours, and the exceptions of the user's own.
std::map<std::string, std::optional<std::string>> loopback_variables();
// The same as lines of a shell script, for an environment that only the script knows.
extern const std::string_view loopback_script;

// A Codex that the user starts himself goes to the proxy. One line in a file mends it.
struct CodexDetour {
    std::string file, line;

    static constexpr auto fields = std::tuple{
        json::required("file", &CodexDetour::file),
        json::required("line", &CodexDetour::line),
    };
};
// Command. Nothing when Codex finds its way.
std::optional<CodexDetour> codex_detour();

}  // namespace desktop_lib::commands::codex
