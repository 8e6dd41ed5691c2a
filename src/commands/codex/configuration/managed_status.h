#pragma once

#include <optional>
#include <string>
#include <vector>

#include "commands/codex/configuration/preview.h"

// Checks whether Codex's configuration is still as Korvel last wrote it, and which environment
// variables may override it.
namespace desktop_lib::commands::codex {

enum class IssueCode {
    no_snapshot,
    legacy_snapshot,
    config_read_failed,
    config_parse_failed,
    model_provider_mismatch,
    model_provider_missing,
    disable_response_storage_mismatch,
    provider_missing,
    provider_name_mismatch,
    base_url_mismatch,
    wire_api_mismatch,
    requires_openai_auth_mismatch,
    bearer_token_missing,
    bearer_token_mismatch,
    api_key_missing,
    api_key_mismatch,
    auth_mode_mismatch,
    env_openai_api_key_set,
    env_openai_base_url_set,
};
constexpr auto json_names(IssueCode) {
    using enum IssueCode;
    return std::array{
        json::named("noSnapshot", no_snapshot),
        json::named("legacySnapshot", legacy_snapshot),
        json::named("configReadFailed", config_read_failed),
        json::named("configParseFailed", config_parse_failed),
        json::named("modelProviderMismatch", model_provider_mismatch),
        json::named("modelProviderMissing", model_provider_missing),
        json::named("disableResponseStorageMismatch", disable_response_storage_mismatch),
        json::named("providerMissing", provider_missing),
        json::named("providerNameMismatch", provider_name_mismatch),
        json::named("baseUrlMismatch", base_url_mismatch),
        json::named("wireApiMismatch", wire_api_mismatch),
        json::named("requiresOpenaiAuthMismatch", requires_openai_auth_mismatch),
        json::named("bearerTokenMissing", bearer_token_missing),
        json::named("bearerTokenMismatch", bearer_token_mismatch),
        json::named("apiKeyMissing", api_key_missing),
        json::named("apiKeyMismatch", api_key_mismatch),
        json::named("authModeMismatch", auth_mode_mismatch),
        json::named("envOpenaiApiKeySet", env_openai_api_key_set),
        json::named("envOpenaiBaseUrlSet", env_openai_base_url_set),
    };
}

// A problem with Codex's configuration, such as a setting that is no longer as Korvel wrote it.
// Secrets are masked.
struct CodexConfigIssue {
    IssueCode code;
    std::optional<std::string> expected, actual;

    static constexpr auto fields = std::tuple{
        json::required("code", &CodexConfigIssue::code),
        json::optional("expected", &CodexConfigIssue::expected),
        json::optional("actual", &CodexConfigIssue::actual),
    };
};

enum class StatusLevel { ok, warning, error };
constexpr auto json_names(StatusLevel) {
    return std::array{json::named("ok", StatusLevel::ok),
                      json::named("warning", StatusLevel::warning),
                      json::named("error", StatusLevel::error)};
}

// Whether Korvel has a record ("snapshot") of what it wrote into Codex's configuration.
enum class StatusSource {
    snapshot,
    legacy,  // An incomplete snapshot of an older version.
    none,
};
constexpr auto json_names(StatusSource) {
    return std::array{json::named("snapshot", StatusSource::snapshot),
                      json::named("legacy", StatusSource::legacy),
                      json::named("none", StatusSource::none)};
}

struct CodexConfigManagedStatus {
    StatusLevel level;
    StatusSource source;
    std::vector<CodexConfigIssue> issues;

    static constexpr auto fields = std::tuple{
        json::required("level", &CodexConfigManagedStatus::level),
        json::required("source", &CodexConfigManagedStatus::source),
        json::required("issues", &CodexConfigManagedStatus::issues),
    };
};

CodexConfigManagedStatus config_managed_status();

// A variable of Korvel's own environment that could change how Codex connects.
struct CodexEnvVarPreview {
    std::string key;
    std::optional<std::string> value;
    bool set;
    std::optional<MarkLevel> level;

    static constexpr auto fields = std::tuple{
        json::required("key", &CodexEnvVarPreview::key),
        json::optional("value", &CodexEnvVarPreview::value),
        json::required("set", &CodexEnvVarPreview::set),
        json::optional("level", &CodexEnvVarPreview::level),
    };
};

std::vector<CodexEnvVarPreview> codex_env_preview();

}  // namespace desktop_lib::commands::codex
