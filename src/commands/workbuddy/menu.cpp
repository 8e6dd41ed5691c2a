/*
 * Reads WorkBuddy's list of models and edits it in memory, keeping our entries apart from the
 * user's. An entry is ours if it equals one of the ledger's `known_entries`; one that has the id
 * of such an entry but other content is conflicting. read_models() checks the shape of the
 * document first, and merge() and remove_managed() rely on that. To add a model,
 * prepare_menu_binding() sets its ids, model_entry() builds its entry, and merge() puts the entry
 * into the document.
 */
#include "commands/workbuddy/menu.h"

#include <set>

#include "base/crypto.h"

namespace desktop_lib::commands::workbuddy {

namespace {

// An object without "models" counts as an empty list. The result is a reference, so that case
// needs the static array. Otherwise it points into `document`, so don't use it after
// set_entries().
const json::Array& entries_of(const json::Value& document) {
    static const json::Array none;
    if (document.array()) return *document.array();
    if (!document.object()) throw Failure("WorkBuddy 的模型配置必须是列表或对象。");
    const auto* models = document.object()->find("models");
    if (!models) return none;
    if (!models->array()) throw Failure("WorkBuddy 的 models 字段不是列表，未进行修改。");
    return *models->array();
}

// Keeps the document's shape: a list stays a list, and an object keeps its other members, such as
// "availableModels". Call entries_of() first, because it refuses a document that is neither;
// object() would be null here.
void set_entries(json::Value& document, json::Array entries) {
    if (document.array()) {
        document = std::move(entries);
    } else {
        document.object()->set("models", std::move(entries));
    }
}

std::string id_of(const json::Value& entry) {
    const auto* id = entry["id"].string();
    return id ? *id : "";
}

// Recognises our entries in WorkBuddy's list: they are equal to those that we have written.
class OurEntries {
 public:
    explicit OurEntries(const json::Array& entries) : entries_(entries) {
        for (const auto& entry : entries) ids_.insert(id_of(entry));
    }
    bool is_managed(const json::Value& entry) const {
        return std::ranges::count(entries_, entry) > 0;
    }
    bool is_conflicting(const json::Value& entry) const {
        return ids_.contains(id_of(entry)) && !is_managed(entry);
    }

 private:
    // Only a reference, so the ledger has to outlive this object.
    const json::Array& entries_;
    std::set<std::string> ids_;
};

json::Array* whitelist_of(json::Value& document) {
    auto* object = document.object();
    auto* list = object ? object->find("availableModels") : nullptr;
    return list ? list->array() : nullptr;
}

}  // namespace

Models read_models(const Path& folder) {
    const auto text = read_bytes(folder / "models.json");
    if (!text) return {json::Object{{"models", json::Array()}}, "absent"};

    // The hash covers the raw bytes, so even a change of spacing gives another revision.
    Models models{.revision = crypto::sha256_hex(*text)};
    auto document = json::try_parse(*text);
    if (!document) throw Failure("WorkBuddy 的模型配置格式不正确，原文件未被覆盖。");
    models.document = std::move(*document);
    // Called only for its Failure, so that a wrong shape is reported before the document is used.
    entries_of(models.document);
    if (const auto* object = models.document.object()) {
        const auto* list = object->find("availableModels");
        const auto is_string = [](const json::Value& id) { return id.string() != nullptr; };
        // merge() and remove_managed() dereference string() for ids on the whitelist without a
        // check, so an id of another type must be refused here.
        if (list && (!list->array() || !std::ranges::all_of(*list->array(), is_string))) {
            throw Failure("WorkBuddy 的模型筛选配置格式不正确，原文件未被覆盖。");
        }
    }
    return models;
}

EntryCounts count_entries(const json::Value& document, const Ledger& ledger) {
    const OurEntries ours(ledger.known_entries);
    EntryCounts counts;
    for (const auto& entry : entries_of(document)) {
        counts.managed += ours.is_managed(entry);
        counts.conflicting += ours.is_conflicting(entry);
    }
    return counts;
}

bool needs_name_update(const json::Value& document, const Ledger& ledger) {
    const OurEntries ours(ledger.known_entries);
    return std::ranges::any_of(entries_of(document), [&](const json::Value& entry) {
        // model_entry() writes the same text as `id` and `name`. One of our entries in which they
        // differ was therefore written in another way.
        return ours.is_managed(entry) && entry["name"] != id_of(entry);
    });
}

std::string display_id(const ModelBinding& binding, const Provider& provider) {
    if (binding.provider_id == korvel_provider) return binding.model;
    return fmt::format("{} · {}", provider.label(), binding.model);
}

void prepare_menu_binding(ModelBinding& binding, const Provider& provider, const Ledger* previous) {
    const bool is_korvels = binding.provider_id == korvel_provider;
    binding.menu_id =
        is_korvels ? binding.model : fmt::format("{}--{}", provider.key, binding.model);
    binding.display_menu_id = display_id(binding, provider);
    binding.previous_display_ids.clear();
    if (!previous) return;

    auto& earlier = binding.previous_display_ids;
    // Skips the current name and duplicates. If a provider was renamed from A to B and is now A
    // again, the ledger has "A · m" as an earlier name and "B · m" as the shown one; only "B · m"
    // is remembered. `display_menu_id` must be set before this runs.
    const auto remember = [&](const std::string& id) {
        if (id != *binding.display_menu_id && std::ranges::count(earlier, id) == 0) {
            earlier.push_back(id);
        }
    };
    for (const auto& known : previous->bindings) {
        if (!known.is_same_model(binding)) continue;
        std::ranges::for_each(known.previous_display_ids, remember);
        if (known.display_menu_id) remember(*known.display_menu_id);
    }
}

json::Value model_entry(const ModelBinding& binding, const Provider& provider, std::uint16_t port,
                        const std::string& token) {
    const auto id = display_id(binding, provider);
    return json::Object{
        {"apiKey", token},
        {"id", id},
        {"name", id},
        {"supportsImages", binding.supports_images},
        {"supportsReasoning", binding.supports_reasoning},
        {"supportsToolCall", binding.supports_tool_call},
        {"url", fmt::format("http://127.0.0.1:{}/workbuddy/v1/chat/completions", port)},
        {"vendor", provider.label()},
    };
}

std::vector<std::string> merge(json::Value& document, const Ledger* ledger,
                               const json::Array& entries) {
    static const Ledger none;
    // `none` is static and const like `*ledger`, so this expression refers to an existing ledger
    // and makes no temporary copy. OurEntries keeps a reference to its entries.
    const OurEntries ours((ledger ? *ledger : none).known_entries);
    json::Array all;
    std::set<std::string> taken, wanted;
    for (const auto& entry : entries_of(document)) {
        // This Failure and the one below come before set_entries(), so a refused merge leaves the
        // document unchanged.
        if (ours.is_conflicting(entry)) {
            throw Failure("WorkBuddy 配置已发生变化，请重新检测后核对。");
        }
        if (ours.is_managed(entry)) continue;
        taken.insert(id_of(entry));
        all.push_back(entry);
    }
    for (const auto& entry : entries) {
        wanted.insert(id_of(entry));
        if (taken.contains(id_of(entry))) {
            throw Failure(
                "该模型标识已被 WorkBuddy 中的现有条目使用，请先在 WorkBuddy 中核对或移除该条目。");
        }
        all.push_back(entry);
    }
    set_entries(document, std::move(all));

    auto added = (ledger ? *ledger : none).added_whitelist_ids;
    // Look this up after set_entries(), which may add a member to the object that the pointer
    // leads into.
    auto* whitelist = whitelist_of(document);
    // Leave an empty whitelist as it is, because it allows every model.
    if (!whitelist || whitelist->empty()) return added;
    // Example: the whitelist is [x, a, b], we added [a, b], and `entries` has b and c. Here a is
    // dropped from both lists, and the loop below adds c to both. The whitelist becomes [x, b, c],
    // and [b, c] is returned.
    std::erase_if(*whitelist, [&](const json::Value& id) {
        return std::ranges::count(added, *id.string()) > 0 && !wanted.contains(*id.string());
    });
    std::erase_if(added, [&](const std::string& id) { return !wanted.contains(id); });
    for (const auto& entry : entries) {
        const auto id = id_of(entry);
        // An id that the user had already listed isn't recorded as added, so remove_managed() will
        // leave it on the whitelist.
        if (std::ranges::count(*whitelist, json::Value(id)) > 0) continue;
        whitelist->push_back(id);
        added.push_back(id);
    }
    return added;
}

std::uint64_t remove_managed(json::Value& document, const Ledger& ledger) {
    const OurEntries ours(ledger.known_entries);
    json::Array kept;
    std::set<std::string> removed;
    std::uint64_t conflicting = 0;
    for (const auto& entry : entries_of(document)) {
        if (ours.is_managed(entry)) {
            removed.insert(id_of(entry));
            continue;
        }
        // Unlike merge(), this doesn't throw for a conflicting entry, but keeps it and counts it.
        conflicting += ours.is_conflicting(entry);
        kept.push_back(entry);
    }
    set_entries(document, std::move(kept));
    if (auto* whitelist = whitelist_of(document)) {
        std::erase_if(*whitelist, [&](const json::Value& id) {
            // Both conditions are needed: the entry was removed just now, and it was we who put
            // its id on the whitelist. The id of a conflicting entry stays, like the entry itself.
            return removed.contains(*id.string()) &&
                   std::ranges::count(ledger.added_whitelist_ids, *id.string()) > 0;
        });
    }
    return conflicting;
}

}  // namespace desktop_lib::commands::workbuddy
