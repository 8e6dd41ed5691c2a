#include "commands/codex/threads/provider_alias.h"

#include "commands/codex/configuration/codex_config.h"

namespace desktop_lib::commands::codex_migrate {

namespace {

// This setting marks the alias, a provider that replaces Korvel's while Korvel's service is off.
// The text explains the alias to people who read Codex's configuration. Codex shows the text only
// if the provider's API key is missing.
constexpr auto note_key = "env_key_instructions", note = "Korvel 服务开启期间的对话，由此继续";

void copy_active_provider(toml::Item& alias, const toml::Item& root) {
    const auto& active = root["model_providers"][root["model_provider"].string().value_or("")];
    for (const auto& setting : active.items()) {
        if (!setting.is_table()) {
            alias.set(setting.key(), setting);
            continue;
        }
        // Copy a table as an inline table. Otherwise, it would keep its header, which contains the
        // name of the original provider.
        auto table = toml::inline_table({});
        for (const auto& item : setting.items()) table.set(item.key(), item);
        alias.set(setting.key(), std::move(table));
    }
    if (!active.exists()) {
        alias.set("name", "OpenAI");
        alias.set("wire_api", "responses");
        alias.set("requires_openai_auth", true);
        const auto& address = root["openai_base_url"];
        if (address.exists()) alias.set("base_url", address);
    }
    alias.set(note_key, note);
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

bool has_alias(const toml::Document& config) {
    // The alias replaces Korvel's provider while Korvel's service is off. If the user has chosen it
    // as Codex's provider, treat it as one of the user's own providers, not as the alias.
    return config.root()["model_provider"].string() != korvel_provider && has_note(config);
}

bool add_alias(toml::Document& config) {
    auto& providers = config.root().ensure_parent("model_providers");
    const auto settings = codex_config::effective(config);
    const auto& root = settings.root();
    const auto& existing = root["model_providers"];
    if (!providers.is_table() || existing[korvel_provider].exists()) return false;
    // Don't add an alias if Codex uses a built-in provider, such as "ollama". Its settings can't be
    // copied, and without them, the alias would send requests for "ollama" to OpenAI.
    const auto active = root["model_provider"].string().value_or("openai");
    if (active != "openai" && !existing[active].exists()) return false;
    copy_active_provider(providers.ensure_table(korvel_provider), root);
    return true;
}

void add_alias() {
    edit([](codex_config::Session& session) { session.changed = add_alias(session.document); });
}

void remove_alias() {
    edit([](codex_config::Session& session) {
        auto& root = session.document.root();
        if (has_alias(session.document)) {
            codex_config::remove_provider(root, korvel_provider);
        } else if (has_note(session.document)) {
            root["model_providers"][korvel_provider].remove(note_key);
        } else {
            session.mark_unchanged();
        }
    });
}

}  // namespace desktop_lib::commands::codex_migrate
