#pragma once

#include "bridge/commands.h"
#include "commands/codex/catalog/models.h"

// The list of models that Codex shows, with the ones of our services in it. Codex reads it from a
// file that its configuration names, and doesn't start when that file is missing or broken: so a
// list is tried before it is used, and stays as long as something names it.
namespace desktop_lib::commands::codex_catalog {

struct AppliedCatalog {
    std::size_t injected = 0;  // The models of services.
    std::string path;
    std::size_t total_models = 0;
    std::vector<std::string> added_models;  // New in the menu.
    std::vector<int> running_app_servers;   // Processes that don't know them yet.

    static constexpr auto fields = std::tuple{
        json::required("injected", &AppliedCatalog::injected),
        json::required("path", &AppliedCatalog::path),
        json::required("totalModels", &AppliedCatalog::total_models),
        json::required("addedModels", &AppliedCatalog::added_models),
        json::required("runningAppServers", &AppliedCatalog::running_app_servers),
    };
};

// These block.
AppliedCatalog apply_codex_model_catalog(
    App& app, const std::vector<CatalogInjectionSpec>& specs,
    const std::optional<std::vector<std::string>>& menu_models);
// Codex shows its own models again.
void clear_codex_model_catalog();

struct ModelWindows {
    std::vector<ModelWindow> models;
    std::uint64_t min_window = 0;

    static constexpr auto fields = std::tuple{
        json::required("models", &ModelWindows::models),
        json::required("minWindow", &ModelWindows::min_window),
    };
};
ModelWindows read_codex_model_windows(App& app,
                                      const std::optional<std::vector<std::string>>& menu_models);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_catalog
