#include "commands/codex/catalog/models.h"

#include "base/text.h"
#include "bridge/embedded.h"

namespace desktop_lib::commands::codex_catalog {

namespace {

bool is_listed(const json::Value& entry) {
    const auto* visibility = entry["visibility"].string();
    return visibility && *visibility == "list";
}

std::string effort_of(const json::Value& level) {
    const auto* effort = level["effort"].string();
    return effort ? *effort : "";
}

std::int64_t priority_of(const json::Value& entry) {
    return entry["priority"].integer().value_or(0);
}

json::Value* find(json::Array& entries, std::string_view slug) {
    const auto found = std::ranges::find(entries, slug, slug_of);
    return found == entries.end() ? nullptr : &*found;
}

void show(json::Object& entry) {
    entry.set("visibility", "list");
    // Without this member, Codex hides the model from users who sign in with an API key.
    entry.set("supported_in_api", true);
}

bool has(const std::vector<std::string>& list, std::string_view text) {
    return std::ranges::find(list, text) != list.end();
}

// Returns the names without surrounding blanks, empty names and repetitions.
std::vector<std::string> cleaned(const std::vector<std::string>& names) {
    std::vector<std::string> result;
    for (const auto& name : names) {
        const std::string clean(text::trim(name));
        if (!clean.empty() && !has(result, clean)) result.push_back(clean);
    }
    return result;
}

struct Range {
    std::uint64_t least, most;
};
std::optional<Range> window_range(const json::Value& entry) {
    const auto window = entry["context_window"].unsigned_integer();
    const auto most = entry["max_context_window"].unsigned_integer();
    if (!window && !most) return std::nullopt;
    return Range{window ? *window : *most, most ? *most : *window};
}

}  // namespace

std::optional<RelayModel> decode_slug(std::string_view slug) {
    const auto dashes = slug.find("--");
    if (dashes == slug.npos || dashes == 0 || dashes + 2 == slug.size()) return std::nullopt;
    return RelayModel{slug.substr(0, dashes), slug.substr(dashes + 2)};
}

std::string slug_of(const json::Value& entry) {
    const auto* slug = entry["slug"].string();
    return slug ? *slug : "";
}

json::Object embedded_model(std::string_view file) {
    auto entry = *json::parse(embedded_file(file)).object();
    entry.set("base_instructions", embedded_file("model-instructions.md"));
    return entry;
}

std::vector<std::string> listed(const json::Array& entries) {
    std::vector<std::string> slugs;
    for (const auto& entry : entries) {
        if (is_listed(entry)) slugs.push_back(slug_of(entry));
    }
    return slugs;
}

Models::Models(json::Array base) : base_(std::move(base)), entries_(base_) {}

// Returns the model in Codex's own list that is most similar to `model`, or null. That is the one
// with the longest name with which `model` begins, such as "gpt-5.5" for "gpt-5.5-mine". If there
// is none, looks again without a prefix such as "lab/". Codex itself treats unknown models in the
// same way.
const json::Value* Models::similar_model(std::string_view model) const {
    const json::Value* similar = nullptr;
    for (const auto& entry : base_) {
        const auto slug = slug_of(entry);
        if (model.starts_with(slug) && (!similar || slug.size() > slug_of(*similar).size())) {
            similar = &entry;
        }
    }
    const auto slash = model.find('/');
    if (similar || slash == 0 || slash == model.npos) return similar;

    constexpr auto in_words = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_-";
    const bool is_word = model.substr(0, slash).find_first_not_of(in_words) == model.npos;
    const auto name = model.substr(slash + 1);
    return is_word && !name.contains('/') ? similar_model(name) : nullptr;
}

// Returns an entry for a model that isn't similar to any model in Codex's own list. Codex itself
// would create the same entry. It makes Codex send requests that every model service understands.
json::Object Models::plain_entry() const {
    auto entry = embedded_model("plain-model.json");
    // Earlier versions of Codex refuse a list without these members. Such a version has them in its
    // own entries, too, so add them only if they are there.
    for (const auto* key : {"supports_reasoning_summaries", "supports_parallel_tool_calls"}) {
        if (base_[0][key].boolean()) entry.set(key, false);
    }
    return entry;
}

json::Object Models::entry_for(const std::string& model) const {
    const auto* similar = similar_model(model);
    auto entry = similar ? *similar->object() : plain_entry();
    if (!similar || slug_of(*similar) != model) {
        entry.set("display_name", model);
        entry.erase("description");
    }
    // The entry may be a copy of a similar model's entry. Remove these members, because they
    // advertise that other model or its successor.
    entry.erase("upgrade");
    entry.erase("availability_nux");
    show(entry);
    return entry;
}

// Adds a model at the end of the menu.
void Models::add(const std::string& slug, json::Object entry) {
    const auto last = priority_of(*std::ranges::max_element(entries_, {}, priority_of));
    entry.set("slug", slug);
    entry.set("priority", last + 1);
    entries_.push_back(std::move(entry));
}

void Models::show_only(const std::vector<std::string>& slugs) {
    const auto menu = cleaned(slugs);
    if (menu.empty()) return;
    for (auto& entry : entries_) {
        if (has(menu, slug_of(entry))) {
            show(*entry.object());
        } else if (is_listed(entry)) {
            entry.object()->set("visibility", "hide");
        }
    }
    for (const auto& slug : menu) {
        wanted_.push_back(slug);
        if (!find(entries_, slug)) add(slug, entry_for(slug));
    }
}

// Returns Codex's own description of a reasoning effort, or null if Codex doesn't know it.
const json::Value* Models::find_level(std::string_view effort) const {
    for (const auto& entry : base_) {
        const auto* levels = entry["supported_reasoning_levels"].array();
        if (!levels) continue;
        const auto found = std::ranges::find(*levels, effort, effort_of);
        if (found != levels->end()) return &*found;
    }
    return nullptr;
}

void Models::set_reasoning(json::Object& entry, const ModelReasoning& reasoning) const {
    json::Array levels;
    for (const auto& effort : reasoning.efforts) {
        if (const auto* level = find_level(effort)) levels.push_back(*level);
    }
    const auto offers = [&](const std::string& effort) {
        return std::ranges::find(levels, effort, effort_of) != levels.end();
    };

    const auto* present = entry.find("default_reasoning_level");
    if (reasoning.default_effort && offers(*reasoning.default_effort)) {
        entry.set("default_reasoning_level", *reasoning.default_effort);
    } else if (levels.empty()) {
        entry.erase("default_reasoning_level");
    } else if (!present || !present->string() || !offers(*present->string())) {
        entry.set("default_reasoning_level", effort_of(levels[0]));
    }
    entry.set("supported_reasoning_levels", std::move(levels));
}

void Models::inject(const CatalogInjectionSpec& spec) {
    auto names = spec.include_default_models ? spec.default_models : std::vector<std::string>();
    names.insert(names.end(), spec.custom_models.begin(), spec.custom_models.end());

    for (const auto& name : cleaned(names)) {
        auto entry = entry_for(name);
        const auto slug = fmt::format("{}--{}", spec.relay_key, name);
        if (find(entries_, slug)) continue;
        // When the user changes to a model with another `comp_hash`, Codex first asks the old model
        // for a summary of the thread. That would fail if this is the old model and Codex no longer
        // works through Korvel, because other services don't have this model. Without a
        // `comp_hash`, Codex doesn't ask.
        entry.erase("comp_hash");
        entry.set("display_name",
                  fmt::format("{} · {}", spec.relay_label, *entry.find("display_name")->string()));
        if (const auto reasoning = spec.model_reasoning.find(name);
            reasoning != spec.model_reasoning.end()) {
            set_reasoning(entry, reasoning->second);
        }
        wanted_.push_back(slug);
        add(slug, std::move(entry));
        ++injected_;
    }
}

void Models::set_windows(const std::map<std::string, std::uint64_t>& windows) {
    for (const auto& [slug, window] : windows) {
        auto* entry = find(entries_, slug);
        const auto range = entry ? window_range(*entry) : std::nullopt;
        if (!range) continue;
        entry->object()->set("context_window",
                             std::max(range->least, std::min(window, range->most)));
    }
}

bool Models::has_lost(const std::string& model, const std::vector<std::string>& before) const {
    const auto parts = decode_slug(model);
    if (!parts || wanted_.empty() || has(wanted_, model)) return false;
    const auto is_of_same_service = [&](const std::string& slug) {
        const auto other = decode_slug(slug);
        return other && other->relay_key == parts->relay_key;
    };
    return has(before, model) || std::ranges::none_of(wanted_, is_of_same_service);
}

std::vector<ModelWindow> Models::windows() const {
    std::vector<ModelWindow> windows;
    for (const auto& entry : entries_) {
        const auto range = window_range(entry);
        if (!is_listed(entry) || !range) continue;
        const auto* name = entry["display_name"].string();
        windows.push_back(
            {slug_of(entry), name ? *name : slug_of(entry), range->least, range->most});
    }
    return windows;
}

}  // namespace desktop_lib::commands::codex_catalog
