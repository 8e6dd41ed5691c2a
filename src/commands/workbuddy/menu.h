#pragma once

#include "commands/workbuddy/ledger.h"

// Handles WorkBuddy's list of models, "models.json", and our entries in it. Nothing here writes the
// file.
namespace desktop_lib::commands::workbuddy {

struct Provider {
    std::string name;
    std::string key;  // The prefix of its models' names.
    std::string base_url;
    std::string api_key;

    const std::string& label() const { return name.empty() ? base_url : name; }
};
inline constexpr std::string_view korvel_provider = "korvel";

struct Models {
    json::Value document;  // A list of entries, or an object that contains one.
    std::string revision;  // A hash of the file, or "absent".
};
// Reads WorkBuddy's list of models. Blocks.
Models read_models(const Path& folder);

// How many entries in WorkBuddy's list of models are ours.
struct EntryCounts {
    std::uint64_t managed = 0;
    std::uint64_t conflicting = 0;  // Our entries that the user has changed in WorkBuddy.
};
EntryCounts count_entries(const json::Value& document, const Ledger& ledger);
// Returns whether some of our entries still have a name that an earlier version of Korvel gave
// them.
bool needs_name_update(const json::Value& document, const Ledger& ledger);

// Returns the name that WorkBuddy's menu shows for the model.
std::string display_id(const ModelBinding& binding, const Provider& provider);
// Sets the names that the model has in WorkBuddy. Keeps its earlier names too, because WorkBuddy
// may still use them.
void prepare_menu_binding(ModelBinding& binding, const Provider& provider, const Ledger* previous);

json::Value model_entry(const ModelBinding& binding, const Provider& provider, std::uint16_t port,
                        const std::string& token);

// Replaces our entries in WorkBuddy's list of models with `entries`. If `document` also has a
// whitelist of models, adds ours to the whitelist. Returns the ids on the whitelist that we have
// added. Throws a Failure if the user has changed one of our entries, or if one of the user's own
// entries has the same id as one in `entries`.
std::vector<std::string> merge(json::Value& document, const Ledger* ledger,
                               const json::Array& entries);

// Removes our entries. Returns how many are left because the user has changed them.
std::uint64_t remove_managed(json::Value& document, const Ledger& ledger);

}  // namespace desktop_lib::commands::workbuddy
