#pragma once

#include "bridge/commands.h"
#include "commands/codex/catalog/models.h"

// The list of models that Codex shows, including those of relay services. Codex's configuration
// names the file that contains it. If that file is missing or broken, Codex doesn't start. So each
// new list is tested with Codex first, and the file stays as long as a configuration may name it.
namespace desktop_lib::commands::codex_catalog {

struct ModelWindows {
    std::vector<ModelWindow> models;
    std::uint64_t min_window = 0;

    static constexpr auto fields = std::tuple{
        json::required("models", &ModelWindows::models),
        json::required("minWindow", &ModelWindows::min_window),
    };
};
// Returns how much context the models in Codex's menu can use. Blocks.
ModelWindows read_codex_model_windows(App& app,
                                      const std::optional<std::vector<std::string>>& menu_models);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_catalog
