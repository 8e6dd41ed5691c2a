#pragma once

#include "base/json/records.h"

// Lists of models in the format that Codex reads. Each version of Codex adds members to the
// entries. So where Korvel can, it copies and changes Codex's own entries instead of writing new
// ones.
namespace desktop_lib::commands::codex_catalog {

struct ModelReasoning {
    std::vector<std::string> efforts;
    std::optional<std::string> default_effort;

    static constexpr auto fields = std::tuple{
        json::required("efforts", &ModelReasoning::efforts),
        json::optional("defaultEffort", &ModelReasoning::default_effort),
    };
};

// The models that a relay service adds to Codex's menu.
struct CatalogInjectionSpec {
    std::string relay_key;
    std::string relay_label;
    bool include_default_models = false;
    std::vector<std::string> default_models;
    std::vector<std::string> custom_models;
    std::map<std::string, ModelReasoning> model_reasoning;

    static constexpr auto fields = std::tuple{
        json::required("relayKey", &CatalogInjectionSpec::relay_key),
        json::required("relayLabel", &CatalogInjectionSpec::relay_label),
        json::defaulted("includeDefaultModels", &CatalogInjectionSpec::include_default_models),
        json::defaulted("defaultModels", &CatalogInjectionSpec::default_models),
        json::defaulted("customModels", &CatalogInjectionSpec::custom_models),
        json::defaulted("modelReasoning", &CatalogInjectionSpec::model_reasoning),
    };
};

// How much context a model takes, in tokens.
struct ModelWindow {
    std::string slug;
    std::string display_name;
    std::uint64_t default_window;
    std::uint64_t max_window;

    static constexpr auto fields = std::tuple{
        json::required("slug", &ModelWindow::slug),
        json::required("displayName", &ModelWindow::display_name),
        json::required("defaultWindow", &ModelWindow::default_window),
        json::required("maxWindow", &ModelWindow::max_window),
    };
};

// Builds a list of models, starting with Codex's own list.
class Models {
 public:
    // `base` is Codex's own list, with at least one entry.
    explicit Models(json::Array base);

    // Makes Codex's menu show exactly these models, and adds those that Codex doesn't know. Does
    // nothing if `slugs` is empty.
    void show_only(const std::vector<std::string>& slugs);
    // Adds the models of a relay service at the end of the menu.
    void inject(const CatalogInjectionSpec& spec);
    // Gives models the context windows that the user wants, within the range that each model
    // allows.
    void set_windows(const std::map<std::string, std::uint64_t>& windows);

    const json::Array& entries() const { return entries_; }
    // The slugs of all models that `show_only` and `inject` were called for.
    const std::vector<std::string>& wanted() const { return wanted_; }
    std::size_t injected() const { return injected_; }
    // Returns whether Codex must stop using this model of a relay service, because the menu has
    // lost it. `before` is the previous menu. If that didn't have the model either, the user has
    // typed its name. Then the proxy accepts it as long as the menu has other models of the same
    // service.
    bool has_lost(const std::string& model, const std::vector<std::string>& before) const;

    // Returns the context windows of the models in the menu. Leaves out models without this
    // information.
    std::vector<ModelWindow> windows() const;

 private:
    const json::Value* similar_model(std::string_view model) const;
    json::Object plain_entry() const;
    json::Object entry_for(const std::string& model) const;
    void add(const std::string& slug, json::Object entry);
    const json::Value* find_level(std::string_view effort) const;
    void set_reasoning(json::Object& entry, const ModelReasoning& reasoning) const;

    const json::Array base_;
    json::Array entries_;
    std::vector<std::string> wanted_;
    std::size_t injected_ = 0;
};

// Splits the slug of a relay service's model, "<relay key>--<model>". Returns nothing for other
// slugs.
struct RelayModel {
    std::string_view relay_key, model;
};
std::optional<RelayModel> decode_slug(std::string_view slug);

std::string slug_of(const json::Value& entry);
// Returns a model that is built into this program, with instructions that suit any model.
json::Object embedded_model(std::string_view file);
// Returns the slugs of the models that Codex's menu shows.
std::vector<std::string> listed(const json::Array& entries);

}  // namespace desktop_lib::commands::codex_catalog
