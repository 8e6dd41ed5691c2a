#pragma once

#include "bridge/commands.h"
#include "commands/codex/catalog/models.h"

// The list of models that Codex shows, with the ones of our services in it. Codex reads it from a
// file that its configuration names, and doesn't start when that file is missing or broken: so a
// list is tried before it is used, and stays as long as something names it.
namespace desktop_lib::commands::codex_catalog {

struct ModelWindows {
    std::vector<ModelWindow> models;
    std::uint64_t min_window = 0;

    static constexpr auto fields = std::tuple{
        json::required("models", &ModelWindows::models),
        json::required("minWindow", &ModelWindows::min_window),
    };
};
// Blocks.
ModelWindows read_codex_model_windows(App& app,
                                      const std::optional<std::vector<std::string>>& menu_models);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_catalog
