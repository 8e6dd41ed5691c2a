#include "commands/codex/relay/own_setup.h"

#include "base/files.h"
#include "base/json/records.h"
#include "base/log.h"
#include "commands/codex/configuration/applied_snapshot.h"
#include "commands/codex/configuration/auth.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/configuration/relay_status.h"
#include "commands/codex/threads/provider_alias.h"

namespace desktop_lib::commands::codex {

using codex_merge::korvel_provider;
using codex_merge::old_korvel_provider;

namespace {

struct OwnSetup {
    std::string config;   // Lines of "config.toml".
    AuthFields auth;      // Members of "auth.json".
    bool is_due = false;  // The settings still have to be put back.

    static constexpr auto fields = std::tuple{
        json::defaulted("config", &OwnSetup::config),
        json::defaulted("auth", &OwnSetup::auth),
        json::defaulted("isDue", &OwnSetup::is_due),
    };
};

Path file_of_own_setup() {
    return codex_dir() / ".korvel-own-setup.json";
}

OwnSetup read_own_setup() {
    const auto text = files::read_if_exists(file_of_own_setup());
    try {
        return text ? json::read<OwnSetup>(*text) : OwnSetup();
    } catch (const Failure& failure) {
        log_line("[codex] what the user had set before the service is lost: {}", failure.message());
        return {};
    }
}

// Returns whether the setting names something that exists. Otherwise, Codex wouldn't start with it.
bool leads_somewhere(const toml::Item& setting, const toml::Document& config) {
    const auto text = setting.string().value_or("");
    if (setting.key() == "model_provider") return codex_config::has_provider(config, text);
    if (setting.key() == "model_catalog_json") {
        return files::is_file(text) && !codex_merge::is_our_model_catalog(text);
    }
    return setting.exists();
}

// Copies the settings that the service replaces, unless `to` has them. `config` is Codex's
// configuration, which is also one of the other two.
void copy_own(const toml::Document& from, toml::Document& to, const toml::Document& config) {
    const auto& provider = from.root()["model_providers"][korvel_provider];
    if (provider.exists() && !codex_merge::config_written_by(from, korvel_provider) &&
        !codex_migrate::has_alias(from)) {
        auto& providers = to.root().ensure_parent("model_providers");
        if (providers.is_table() && !providers[korvel_provider].exists()) {
            providers.set(korvel_provider, provider);
            // Codex doesn't load a configuration in which a provider has wire_api = "chat".
            auto& own = providers[korvel_provider];
            if (own["wire_api"].string() == "chat") own.set("wire_api", "responses");
        }
    }
    // If the user has chosen another provider since, the other settings belong to that provider.
    if (to.root()["model_provider"].exists()) return;
    for (const auto* key : {"model_provider", "model", "model_context_window",
                            "model_auto_compact_token_limit", "model_catalog_json"}) {
        const auto& setting = from.root()[key];
        if (leads_somewhere(setting, config) && !to.root()[key].exists()) {
            to.root().set(key, setting);
        }
    }
}

// Returns the user's settings in Codex's configuration, or nothing if Korvel's are there or the
// file can't be read.
std::optional<std::string> own_settings() try {
    const auto config = codex_config::read().value_or(toml::Document());
    const auto provider = config.root()["model_provider"].string().value_or("");
    if (provider == old_korvel_provider || codex_merge::config_written_by(config, provider))
        return {};
    toml::Document own;
    copy_own(config, own, config);
    return own.text();
} catch (const Failure&) {
    return {};
}

}  // namespace

bool our_key_is_left() {
    const auto key = auth_field("OPENAI_API_KEY");
    if (!key) return false;
    const auto applied = applied_config_expectation();
    return is_local_token(*key) ||
           (applied && applied->key_fingerprint == secret_fingerprint(*key));
}

void keep_own_setup(Before before) {
    auto own = read_own_setup();
    // If the saved settings still have to be put back, Codex's files may lack them because Korvel
    // has removed them, not the user. So don't replace them by empty ones.
    const auto config = own_settings();
    if (config && !(own.is_due && config->empty())) own.config = *config;
    const auto auth = present_auth_fields();
    if (auth && !our_key_is_left() && !(own.is_due && auth->empty())) own.auth = *auth;

    own.is_due = before == Before::clearing;
    const bool is_empty = own.config.empty() && own.auth.empty();
    if (is_empty)
        files::remove_file(file_of_own_setup());
    else
        files::write_atomic(file_of_own_setup(), json::to_text(own));
}

bool own_setup_is_due() {
    return read_own_setup().is_due;
}

void put_back_own_settings(toml::Document& config) {
    copy_own(toml::parse(read_own_setup().config), config, config);
}

void put_back_own_auth() {
    const auto own = read_own_setup();
    if (!own.auth.empty()) {
        // "auth.json" can't be read now. Keep the saved settings, so that the next start tries
        // again.
        if (!present_auth_fields()) return;
        restore_auth_fields(own.auth);
    }
    files::remove_file(file_of_own_setup());
}

}  // namespace desktop_lib::commands::codex
