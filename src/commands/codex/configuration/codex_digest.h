#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json/records.h"
#include "base/toml/document.h"
#include "commands/codex/configuration/relay_status.h"
#include "commands/codex/home.h"

// A summary of Codex's configuration for the page: where requests go, the model settings, what else
// the file contains, and what a reset would remove.
namespace desktop_lib::commands::codex_digest {

struct RouteDigest {
    // The program that wrote the active provider, such as "desktop" for Korvel, or "thirdParty" if
    // that is unknown. "official" if no provider is set.
    std::string owner;
    std::optional<std::string> provider_id, provider_name, base_url;
    std::string target;  // "localProxy", "remote" or "unknown"
    std::optional<std::uint16_t> local_port;
    bool has_bearer_token = false;
    std::optional<bool> requires_openai_auth;
    std::optional<std::string> wire_api, auth_mode;
    bool has_auth_api_key = false;
    std::vector<std::string> other_providers;
    std::vector<codex::Drift> link_drift;

    static constexpr auto fields = std::tuple{
        json::required("owner", &RouteDigest::owner),
        json::optional("providerId", &RouteDigest::provider_id),
        json::optional("providerName", &RouteDigest::provider_name),
        json::optional("baseUrl", &RouteDigest::base_url),
        json::required("target", &RouteDigest::target),
        json::optional("localPort", &RouteDigest::local_port),
        json::required("hasBearerToken", &RouteDigest::has_bearer_token),
        json::optional("requiresOpenaiAuth", &RouteDigest::requires_openai_auth),
        json::optional("wireApi", &RouteDigest::wire_api),
        json::optional("authMode", &RouteDigest::auth_mode),
        json::required("hasAuthApiKey", &RouteDigest::has_auth_api_key),
        json::required("otherProviders", &RouteDigest::other_providers),
        json::required("linkDrift", &RouteDigest::link_drift),
    };
};

// The file with a list of models that Codex uses instead of its built-in list.
struct CatalogDigest {
    std::string path;
    bool ours = false, readable = false;
    // The numbers of all models and of those from relay services. 0 unless the list is `ours`.
    std::uint64_t total = 0, injected = 0;
    std::vector<std::string> relay_labels;

    static constexpr auto fields = std::tuple{
        json::required("path", &CatalogDigest::path),
        json::required("ours", &CatalogDigest::ours),
        json::required("readable", &CatalogDigest::readable),
        json::required("total", &CatalogDigest::total),
        json::required("injected", &CatalogDigest::injected),
        json::required("relayLabels", &CatalogDigest::relay_labels),
    };
};

struct ModelDigest {
    std::optional<std::string> model, reasoning_effort;
    std::optional<std::int64_t> context_window, auto_compact_limit;
    std::optional<std::string> service_tier;
    bool service_tier_is_faster = false;
    std::optional<bool> disable_response_storage;
    std::optional<std::string> approval_policy, sandbox_mode;
    std::optional<CatalogDigest> catalog;
    std::int64_t billing_threshold = 0;  // In tokens. Longer requests cost twice as much.

    static constexpr auto fields = std::tuple{
        json::optional("model", &ModelDigest::model),
        json::optional("reasoningEffort", &ModelDigest::reasoning_effort),
        json::optional("contextWindow", &ModelDigest::context_window),
        json::optional("autoCompactLimit", &ModelDigest::auto_compact_limit),
        json::optional("serviceTier", &ModelDigest::service_tier),
        json::required("serviceTierIsFaster", &ModelDigest::service_tier_is_faster),
        json::optional("disableResponseStorage", &ModelDigest::disable_response_storage),
        json::optional("approvalPolicy", &ModelDigest::approval_policy),
        json::optional("sandboxMode", &ModelDigest::sandbox_mode),
        json::optional("catalog", &ModelDigest::catalog),
        json::required("billingThreshold", &ModelDigest::billing_threshold),
    };
};

struct TrustedProject {
    std::string path;
    std::optional<std::string> trust_level;

    static constexpr auto fields = std::tuple{
        json::required("path", &TrustedProject::path),
        json::optional("trustLevel", &TrustedProject::trust_level),
    };
};

struct McpEntry {
    std::string name;
    std::optional<std::string> command;
    bool enabled, managed;

    static constexpr auto fields = std::tuple{
        json::required("name", &McpEntry::name),
        json::optional("command", &McpEntry::command),
        json::required("enabled", &McpEntry::enabled),
        json::required("managed", &McpEntry::managed),
    };
};

struct ToggleEntry {
    std::string name;
    bool enabled, managed;

    static constexpr auto fields = std::tuple{
        json::required("name", &ToggleEntry::name),
        json::required("enabled", &ToggleEntry::enabled),
        json::required("managed", &ToggleEntry::managed),
    };
};

struct ScopeDigest {
    std::vector<TrustedProject> trusted_projects;
    std::vector<McpEntry> mcp_servers;
    std::vector<ToggleEntry> plugins, skills;
    std::optional<std::string> notify;
    std::vector<ToggleEntry> features;
    std::vector<std::string> other_sections, other_top_keys;

    static constexpr auto fields = std::tuple{
        json::required("trustedProjects", &ScopeDigest::trusted_projects),
        json::required("mcpServers", &ScopeDigest::mcp_servers),
        json::required("plugins", &ScopeDigest::plugins),
        json::required("skills", &ScopeDigest::skills),
        json::optional("notify", &ScopeDigest::notify),
        json::required("features", &ScopeDigest::features),
        json::required("otherSections", &ScopeDigest::other_sections),
        json::required("otherTopKeys", &ScopeDigest::other_top_keys),
    };
};

struct PlanItem {
    std::string code;
    std::optional<std::uint64_t> count;
    std::optional<std::string> detail;

    static constexpr auto fields = std::tuple{
        json::required("code", &PlanItem::code),
        json::optional("count", &PlanItem::count),
        json::optional("detail", &PlanItem::detail),
    };
};

struct ResetPlan {
    bool available = false;
    std::vector<PlanItem> removes, keeps;

    static constexpr auto fields = std::tuple{
        json::required("available", &ResetPlan::available),
        json::required("removes", &ResetPlan::removes),
        json::required("keeps", &ResetPlan::keeps),
    };
};

// A default-constructed digest stands for a configuration that is missing or can't be read.
struct CodexConfigDigest {
    bool parsed = false;
    RouteDigest route;
    ModelDigest model;
    ScopeDigest scope;
    ResetPlan reset;

    static constexpr auto fields = std::tuple{
        json::required("parsed", &CodexConfigDigest::parsed),
        json::required("route", &CodexConfigDigest::route),
        json::required("model", &CodexConfigDigest::model),
        json::required("scope", &CodexConfigDigest::scope),
        json::required("reset", &CodexConfigDigest::reset),
    };
};

struct DigestInput {
    std::vector<codex::Drift> link_drift;
    const toml::Document& config;
    std::optional<json::Object> auth;          // The content of "auth.json".
    std::optional<codex::Path> skills_folder;  // Skills in this folder are managed by Korvel.
    std::optional<json::Value> catalog;        // Korvel's list of models.
};

CodexConfigDigest digest_of(const DigestInput& input);

}  // namespace desktop_lib::commands::codex_digest
