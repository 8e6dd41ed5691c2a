#include "commands/codex/threads/stand_in.h"

#include "commands/codex/configuration/codex_config.h"

namespace desktop_lib::commands::codex_migrate {

namespace {

// Codex shows this only for a provider whose key is missing. Here it tells people what they see,
// and us that it isn't theirs.
constexpr auto note_key = "env_key_instructions", note = "Korvel 服务开启期间的对话，由此继续";

void lead_to_own(toml::Item& provider, const toml::Item& root) {
    const auto& own = root["model_providers"][root["model_provider"].string().value_or("")];
    for (const auto& setting : own.items()) {
        if (!setting.is_table()) {
            provider.set(setting.key(), setting);
            continue;
        }
        // With a header it would keep the name of the other provider.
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
    return config.root()["model_providers"][our_provider][note_key].string() == note;
}

void edit(const std::function<void(codex_config::Session&)>& change) {
    codex_config::edit(
        {.scope = codex_config::Removals{{std::string(our_provider)}}, .who = "desktop"}, change);
}

}  // namespace

bool has_stand_in(const toml::Document& config) {
    // Whoever has chosen it has made it his own.
    return config.root()["model_provider"].string() != our_provider && has_note(config);
}

bool add_stand_in(toml::Document& config) {
    auto& root = config.root();
    auto& providers = root.ensure_parent("model_providers");
    if (!providers.is_table() || providers[our_provider].exists()) return false;
    // Codex has more of its own, which can't be written down. Nothing meant for them may go to
    // OpenAI.
    const auto own = root["model_provider"].string().value_or("openai");
    if (own != "openai" && !providers[own].exists()) return false;
    lead_to_own(providers.ensure_table(our_provider), root);
    return true;
}

void add_stand_in() {
    edit([](codex_config::Session& session) { session.changed = add_stand_in(session.document); });
}

void remove_stand_in() {
    edit([](codex_config::Session& session) {
        auto& root = session.document.root();
        if (has_stand_in(session.document)) {
            codex_config::remove_provider(root, our_provider);
        } else if (has_note(session.document)) {
            root["model_providers"][our_provider].remove(note_key);
        } else {
            session.mark_unchanged();
        }
    });
}

}  // namespace desktop_lib::commands::codex_migrate
