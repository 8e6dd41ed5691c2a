#pragma once

#include "commands/workbuddy/ledger.h"

// WorkBuddy's list of models, "models.json", and our entries in it. Nothing here writes.
namespace desktop_lib::commands::workbuddy {

struct Provider {
    std::string name;
    std::string key;  // Stands before its models' names.
    std::string base_url;
    std::string api_key;

    const std::string& label() const { return name.empty() ? base_url : name; }
};
inline constexpr std::string_view own_provider = "korvel";

struct Models {
    json::Value document;  // A list of entries, or an object that holds one.
    std::string revision;  // Changes with every byte of the file.
};
// Blocks.
Models read_models(const Path& folder);

// How our entries stand in the file.
struct EntryCounts {
    std::uint64_t managed = 0;
    std::uint64_t conflicting = 0;  // Ours, but the user has changed them in WorkBuddy.
};
EntryCounts count_entries(const json::Value& document, const Ledger& ledger);
// Whether some of our entries carry a name of an earlier kind.
bool needs_name_update(const json::Value& document, const Ledger& ledger);

// What WorkBuddy's menu shows for the model.
std::string display_id(const ModelBinding& binding, const Provider& provider);
// Gives the model its names, and remembers those that it had before.
void prepare_menu_binding(ModelBinding& binding, const Provider& provider, const Ledger* previous);

json::Value model_entry(const ModelBinding& binding, const Provider& provider, std::uint16_t port,
                        const std::string& token);

// Puts the entries in the place of our earlier ones, and their ids into WorkBuddy's choice of
// models where it has one. Gives the ids there that are ours. Fails, with the document unusable,
// when the user has changed an entry of ours or has one with the same id.
std::vector<std::string> merge(json::Value& document, const Ledger* ledger,
                               const json::Array& entries);

// Takes our entries out. Gives how many stay since the user has changed them.
std::uint64_t remove_managed(json::Value& document, const Ledger& ledger);

}  // namespace desktop_lib::commands::workbuddy
