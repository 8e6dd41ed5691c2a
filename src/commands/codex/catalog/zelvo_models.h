#pragma once

#include <filesystem>

#include "bridge/commands.h"

// The models that the installed Codex offers, and what it uses by default.
namespace desktop_lib::commands::zelvo_models {

struct CodexModelOption {
    std::string id;
    std::string name;
    std::vector<std::string> efforts;
    std::string default_effort;
    bool is_default = false;  // Codex's own choice; not sent.

    static constexpr auto fields = std::tuple{
        json::required("id", &CodexModelOption::id),
        json::required("name", &CodexModelOption::name),
        json::required("efforts", &CodexModelOption::efforts),
        json::required("defaultEffort", &CodexModelOption::default_effort),
    };
};

struct CodexModelSelection {
    std::optional<std::string> model;
    std::optional<std::string> effort;

    static constexpr auto fields = std::tuple{
        json::optional("model", &CodexModelSelection::model),
        json::optional("effort", &CodexModelSelection::effort),
    };
};

// The visible models of Codex's menu, in its order. Asks Codex only when it, its configuration or
// our list of models has changed. Fails in full sentences. Blocks.
std::vector<CodexModelOption> model_options(const std::filesystem::path& executable,
                                            const std::filesystem::path& codex_home);

// One entry of Codex's answer; nothing when it can't be chosen.
std::optional<CodexModelOption> option_of(const json::Value& entry);

// What a "config.toml" sets. Never fails.
CodexModelSelection config_defaults(const std::string& config_text);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::zelvo_models
