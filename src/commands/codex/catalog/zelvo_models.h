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
    bool is_default = false;  // Codex uses this model by default. Not sent to the page.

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

// Returns the text, or nothing if it is blank: Codex then uses its default.
std::optional<std::string> non_blank(std::optional<std::string> text);

// Returns the visible models of Codex's menu, in its order. Asks Codex for them the first time, and
// again only if its program, its configuration or our list of models has changed. Throws a Failure
// with a message for the user. Blocks.
std::vector<CodexModelOption> model_options(const std::filesystem::path& executable,
                                            const std::filesystem::path& codex_home);

// Reads one model from the list that Codex's app-server returns. Returns nothing if the user can't
// choose this model.
std::optional<CodexModelOption> option_of(const json::Value& entry);

// Returns the model and the effort that a "config.toml" sets. Never throws.
CodexModelSelection config_defaults(const std::string& config_text);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::zelvo_models
