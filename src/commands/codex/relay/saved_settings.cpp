#include "commands/codex/relay/saved_settings.h"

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

struct SavedSettings {
    std::string config;   // Lines of "config.toml".
    AuthFields auth;      // Members of "auth.json".
    bool is_due = false;  // The settings still have to be restored.

    static constexpr auto fields = std::tuple{
        json::defaulted("config", &SavedSettings::config),
        json::defaulted("auth", &SavedSettings::auth),
        json::defaulted("isDue", &SavedSettings::is_due),
    };
};

Path saved_settings_path() {
    return codex_dir() / ".korvel-own-setup.json";
}

SavedSettings read_saved_settings() {
    const auto text = files::read_if_exists(saved_settings_path());
    try {
        return text ? json::read<SavedSettings>(*text) : SavedSettings();
    } catch (const Failure& failure) {
        log_line("[codex] what the user had set before the service is lost: {}", failure.message());
        return {};
    }
}

// Returns whether the setting can be used. Codex doesn't start if its configuration names a
// provider or a file that doesn't exist.
bool target_exists(const toml::Item& setting, const toml::Document& config) {
    const auto text = setting.string().value_or("");
    if (setting.key() == "model_provider")
        return codex_config::has_provider(codex_config::effective(config), text);
    if (setting.key() == "model_catalog_json") {
        return files::is_file(text) && !codex_merge::is_our_model_catalog(text);
    }
    return setting.exists();
}

// Copies the user's own provider "custom", unless `to` has a provider of that name.
void copy_custom_provider(const toml::Document& from, toml::Document& to) {
    const auto& provider = from.root()["model_providers"][korvel_provider];
    if (!provider.exists() || codex_merge::config_written_by(from, korvel_provider) ||
        codex_migrate::has_alias(from)) {
        return;
    }
    auto& providers = to.root().ensure_parent("model_providers");
    if (!providers.is_table() || providers[korvel_provider].exists()) return;
    providers.set(korvel_provider, provider);
    // Codex doesn't load a configuration in which a provider has wire_api = "chat".
    auto& restored = providers[korvel_provider];
    if (restored["wire_api"].string() == "chat") restored.set("wire_api", "responses");
}

// Copies the user's settings that Korvel's service replaces, except those that `to` has already.
// Either `from` or `to` is Codex's configuration, which the caller also passes as `config`.
void copy_user_settings(const toml::Document& from, toml::Document& to,
                        const toml::Document& config) {
    copy_custom_provider(from, to);
    // If `to` names a provider already, the user has chosen it while Korvel's service was on. Then
    // don't copy the model and other settings that belong to the previous provider.
    if (to.root()["model_provider"].exists()) return;
    const auto copy = [&](std::string_view key) {
        const auto& setting = from.root()[key];
        if (target_exists(setting, config) && !to.root()[key].exists()) {
            to.root().set(key, setting);
        }
    };
    for (const auto key : codex_merge::provider_settings) copy(key);
    copy("model_catalog_json");
}

// Returns the user's settings in Codex's configuration. Returns nothing if the file can't be read,
// or if Codex uses Korvel's provider, because Korvel has then replaced the user's settings. `saved`
// are the settings that were saved last.
std::optional<std::string> present_user_settings(const std::string& saved) try {
    const auto config = codex_config::read().value_or(toml::Document());
    const auto provider = config.root()["model_provider"].string().value_or("");
    if (provider == old_korvel_provider || codex_merge::config_written_by(config, provider))
        return {};
    toml::Document settings;
    copy_user_settings(config, settings, config);
    // If Korvel's provider is still in the file, it has replaced the user's own of that name.
    if (codex_merge::config_written_by(config, korvel_provider))
        copy_custom_provider(toml::parse(saved), settings);
    return settings.text();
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

void save_user_settings(Before before) {
    auto saved = read_saved_settings();
    // If the saved settings still have to be restored (`is_due`), Codex's files may lack them only
    // because Korvel has removed them. So don't replace the saved settings with empty ones.
    const auto config = present_user_settings(saved.config);
    if (config && !(saved.is_due && config->empty())) saved.config = *config;
    const auto auth = present_auth_fields();
    if (auth && !our_key_is_left() && !(saved.is_due && auth->empty())) saved.auth = *auth;

    saved.is_due = before == Before::clearing;
    const bool is_empty = saved.config.empty() && saved.auth.empty();
    if (is_empty)
        files::remove_file(saved_settings_path());
    else
        files::write_atomic(saved_settings_path(), json::to_text(saved));
}

bool restore_is_pending() {
    return read_saved_settings().is_due;
}

void restore_user_settings(toml::Document& config) {
    copy_user_settings(toml::parse(read_saved_settings().config), config, config);
}

void restore_user_auth() {
    const auto saved = read_saved_settings();
    if (!saved.auth.empty()) {
        // If "auth.json" can't be read now, keep the saved settings, so that Korvel can restore
        // them at its next start.
        if (!present_auth_fields()) return;
        restore_auth_fields(saved.auth);
    }
    files::remove_file(saved_settings_path());
}

void remove_our_key() {
    if (our_key_is_left()) clear_auth_fields(read_saved_settings().auth);
}

}  // namespace desktop_lib::commands::codex
