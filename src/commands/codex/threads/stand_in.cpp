#include "commands/codex/threads/stand_in.h"

#include "commands/codex/configuration/codex_config.h"

namespace desktop_lib::commands::codex_migrate {

namespace {

// Marks the alias, and tells people who read the file what it is for. Codex shows this text only if
// the provider's key is missing.
constexpr auto note_key = "env_key_instructions", note = "Korvel 服务开启期间的对话，由此继续";

void lead_to_own(toml::Item& provider, const toml::Item& root) {
    const auto& own = root["model_providers"][root["model_provider"].string().value_or("")];
    for (const auto& setting : own.items()) {
        if (!setting.is_table()) {
            provider.set(setting.key(), setting);
            continue;
        }
        // Copy tables as inline tables: with their headers, they would keep the other provider's
        // name.
        auto table = toml::inline_table({});
        for (const auto& item : setting.items()) table.set(item.key(), item);
        provider.set(setting.key(), std::move(table));
    }
    if (!own.exists()) {
        provider.set("name", "OpenAI");
        provider.set("wire_api", "responses");
        provider.set("requires_openai_auth", true);
        const auto& address = root["openai_base_url"];
        if (address.exists()) provider.set("base_url", address);
    }
    provider.set(note_key, note);
}

bool has_note(const toml::Document& config) {
    return config.root()["model_providers"][korvel_provider][note_key].string() == note;
}

void edit(const std::function<void(codex_config::Session&)>& change) {
    codex_config::edit(
        {.scope = codex_config::Removals{{std::string(korvel_provider)}}, .who = "desktop"},
        change);
}

}  // namespace

bool has_stand_in(const toml::Document& config) {
    // If the user has chosen the alias as Codex's provider, it counts as the user's own.
    return config.root()["model_provider"].string() != korvel_provider && has_note(config);
}

bool add_stand_in(toml::Document& config) {
    auto& root = config.root();
    auto& providers = root.ensure_parent("model_providers");
    if (!providers.is_table() || providers[korvel_provider].exists()) return false;
    // Codex also has built-in providers, such as "ollama", whose settings can't be copied. Without
    // these, the alias would lead to OpenAI, which must not get their requests.
    const auto own = root["model_provider"].string().value_or("openai");
    if (own != "openai" && !providers[own].exists()) return false;
    lead_to_own(providers.ensure_table(korvel_provider), root);
    return true;
}

void add_stand_in() {
    edit([](codex_config::Session& session) { session.changed = add_stand_in(session.document); });
}

void remove_stand_in() {
    edit([](codex_config::Session& session) {
        auto& root = session.document.root();
        if (has_stand_in(session.document)) {
            codex_config::remove_provider(root, korvel_provider);
        } else if (has_note(session.document)) {
            root["model_providers"][korvel_provider].remove(note_key);
        } else {
            session.mark_unchanged();
        }
    });
}

}  // namespace desktop_lib::commands::codex_migrate
