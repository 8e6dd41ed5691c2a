#pragma once

#include "commands/codex/configuration/codex_digest.h"
#include "commands/codex/configuration/managed_status.h"
#include "commands/codex/configuration/preview.h"

namespace desktop_lib::commands::codex {

// All that the page shows about Codex's configuration.
struct CodexConfigSnapshot {
    std::string codex_home;
    std::optional<std::string> active_provider, base_url;
    bool has_api_key;
    CodexConfigFilePreview config, auth;
    std::vector<CodexEnvVarPreview> env;
    CodexConfigManagedStatus managed_status;
    codex_digest::CodexConfigDigest digest;

    static constexpr auto fields = std::tuple{
        json::required("codexHome", &CodexConfigSnapshot::codex_home),
        json::optional("activeProvider", &CodexConfigSnapshot::active_provider),
        json::optional("baseUrl", &CodexConfigSnapshot::base_url),
        json::required("hasApiKey", &CodexConfigSnapshot::has_api_key),
        json::required("config", &CodexConfigSnapshot::config),
        json::required("auth", &CodexConfigSnapshot::auth),
        json::required("env", &CodexConfigSnapshot::env),
        json::required("managedStatus", &CodexConfigSnapshot::managed_status),
        json::required("digest", &CodexConfigSnapshot::digest),
    };
};

// Reads Codex's configuration files again. The result also describes missing and broken files, so
// this function throws only if Codex has no home folder.
CodexConfigSnapshot read_codex_config_snapshot();

}  // namespace desktop_lib::commands::codex
