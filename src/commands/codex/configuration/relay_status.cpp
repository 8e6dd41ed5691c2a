#include "commands/codex/configuration/relay_status.h"

#include "base/files.h"
#include "base/paths.h"
#include "commands/codex/configuration/applied_snapshot.h"
#include "commands/codex/configuration/auth.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/home.h"

namespace desktop_lib::commands::codex {

namespace {

std::vector<Drift> drift_from_applied(const toml::Document& config) {
    const auto applied = applied_config_expectation();
    if (!applied) return {};

    std::vector<Drift> drift;
    const auto& id = applied->provider_id;
    if (config.root()["model_provider"].string() != id) {
        drift.push_back(Drift::model_provider_mismatch);
    }
    if (!config.root()["model_providers"][id].exists()) {
        drift.push_back(Drift::provider_missing);
        return drift;
    }
    if (applied->base_url && provider_string(config, id, "base_url") != applied->base_url) {
        drift.push_back(Drift::base_url_mismatch);
    }
    if (applied->key_fingerprint) {
        const auto token = provider_string(config, id, "experimental_bearer_token").value_or("");
        if (token.empty() || secret_fingerprint(token) != applied->key_fingerprint) {
            drift.push_back(Drift::bearer_token_mismatch);
        }
    }
    return drift;
}

void describe_config(RelayStatus& status) {
    const auto config = codex_config::read();
    status.config_readable = true;
    if (!config) return;

    status.active_provider = config->root()["model_provider"].string();
    if (const auto& provider = status.active_provider) {
        status.base_url = provider_string(*config, *provider, "base_url");
        status.config_owner = codex_merge::config_written_by(*config, *provider);
        // If "auth.json" may not contain Korvel's API key, only "config.toml" does.
        if (!allows_api_key()) {
            const auto key = provider_string(*config, *provider, "experimental_bearer_token");
            status.has_api_key = !key.value_or("").empty();
        }
    }
    status.link_drift = drift_from_applied(*config);
}

}  // namespace

RelayStatus read_status() {
    const auto codex_home = codex_dir();
    const auto user_home = paths::home_folder();
    const auto snapshot = read_snapshot();
    const auto* via = snapshot["appliedVia"].string();

    RelayStatus status{
        .has_api_key = !auth_field("OPENAI_API_KEY").value_or("").empty(),
        .config_path = paths::text_of(codex_home / "config.toml"),
        .auth_path = paths::text_of(codex_home / "auth.json"),
        .applied_via = via ? std::optional(*via) : std::nullopt,
        .third_party_switcher =
            user_home && files::is_file(*user_home / ".cc-switch" / "cc-switch.db"),
    };
    try {
        describe_config(status);
    } catch (const Failure&) {
        // "config.toml" can't be read or isn't valid TOML. The caller sees that in
        // `config_readable`, which stays false.
    }
    return status;
}

bool relay_currently_applied() {
    try {
        const auto config = codex_config::read();
        const auto provider = config ? config->root()["model_provider"].string() : std::nullopt;
        return provider &&
               codex_merge::config_written_by(*config, *provider) == codex_merge::korvel_writer;
    } catch (const Failure&) {
        return false;
    }
}

}  // namespace desktop_lib::commands::codex
