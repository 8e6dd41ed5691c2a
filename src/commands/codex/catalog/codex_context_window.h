#pragma once

#include <array>
#include <map>
#include <optional>
#include <string>

#include "bridge/commands.h"

// The user's setting for how much context Codex's models may use.
namespace desktop_lib::commands::codex_context_window {

enum class WindowMode { global, per_model };
constexpr auto json_names(WindowMode) {
    return std::array{json::named("global", WindowMode::global),
                      json::named("perModel", WindowMode::per_model)};
}

// The user's limits for the context of Codex's models, in tokens.
struct WindowConfig {
    WindowMode mode = WindowMode::global;
    std::optional<std::uint64_t> global;
    std::map<std::string, std::uint64_t> per_model;

    static constexpr auto fields = std::tuple{
        json::required("mode", &WindowConfig::mode),
        json::optional("global", &WindowConfig::global),
        json::defaulted("perModel", &WindowConfig::per_model),
    };
};

// Returns the saved setting, or the default if it can't be read. Never throws.
WindowConfig read_config(App& app);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_context_window
