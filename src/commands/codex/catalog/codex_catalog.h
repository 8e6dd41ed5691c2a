#pragma once

#include "bridge/commands.h"
#include "commands/codex/catalog/models.h"

// The list of models that Codex shows, including those of relay services. It is in a file that
// Codex's configuration names. If that file is missing or broken, Codex's command line doesn't
// start, and its app-server ignores the whole configuration. So Korvel tests each new list with
// Codex first, and deletes the file only when the configuration no longer names it.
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

// Woken when Korvel has written a new list of models for Codex's menu.
Wakeup& menu_has_changed();

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_catalog
