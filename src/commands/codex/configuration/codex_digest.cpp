#include "commands/codex/configuration/codex_digest.h"

#include <set>

#include "base/paths.h"
#include "base/text.h"
#include "commands/codex/configuration/auth.h"
#include "commands/codex/configuration/codex_merge.h"
#include "commands/codex/configuration/secrets.h"

namespace desktop_lib::commands::codex_digest {

using codex_merge::korvel_provider;
using codex_merge::old_korvel_provider;

namespace {

// Returns the items of a table, or none if `item` isn't a table.
auto entries(const toml::Item& item) {
    static const toml::Item none;
    return (item.is_table_or_inline() ? item : none).items();
}

// ---- Route

struct Target {
    std::string name;
    std::optional<std::uint16_t> port;
};

Target target_of(std::string_view address) {
    if (const auto scheme = address.find("://"); scheme != address.npos) {
        address.remove_prefix(scheme + 3);
    }
    auto host = address.substr(0, address.find_first_of("/?#"));
    std::optional<std::uint16_t> port;
    // In "[::1]", which has no port, the last colon belongs to the address.
    if (const auto colon = host.rfind(':'); colon != host.npos && !host.ends_with(']')) {
        port = text::to_number<std::uint16_t>(host.substr(colon + 1));
        host = host.substr(0, colon);
    }
    host = text::strip(host, "[]");
    if (host.empty()) return {"unknown"};
    const bool is_local =
        host == "::1" || host == "0.0.0.0" || host == "127.0.0.1" || host == "localhost";
    return is_local ? Target{"localProxy", port} : Target{"remote"};
}

void describe_provider(const toml::Item& provider, RouteDigest& route) {
    if (const auto address = provider["base_url"].string()) {
        const auto target = target_of(*address);
        route.base_url = codex::mask_secrets_within(*address);
        route.target = target.name;
        route.local_port = target.port;
    }
    const auto token = provider["experimental_bearer_token"].string().value_or("");
    route.provider_name = provider["name"].string();
    route.has_bearer_token = !text::trim(token).empty();
    route.requires_openai_auth = provider["requires_openai_auth"].boolean();
    route.wire_api = provider["wire_api"].string();
}

std::optional<std::string> auth_text(const DigestInput& input, std::string_view key) {
    const auto* value = input.auth ? input.auth->find(key) : nullptr;
    return value && value->string() ? std::optional(*value->string()) : std::nullopt;
}

RouteDigest route_of(const DigestInput& input) {
    const auto& config = input.config.root();
    RouteDigest route{
        .owner = "official",
        .provider_id = config["model_provider"].string(),
        .target = "unknown",
        .auth_mode = auth_text(input, "auth_mode"),
        .has_auth_api_key = !auth_text(input, "OPENAI_API_KEY").value_or("").empty(),
        .link_drift = input.link_drift,
    };
    if (const auto& id = route.provider_id) {
        route.owner = codex_merge::config_written_by(input.config, *id).value_or("thirdParty");
        describe_provider(config["model_providers"][*id], route);
    }
    for (const auto& provider : entries(config["model_providers"])) {
        const auto& id = provider.key();
        if (id != old_korvel_provider && id != korvel_provider) route.other_providers.push_back(id);
    }
    return route;
}

// ---- Model

void count_models(const json::Value& catalog, CatalogDigest& digest) {
    const auto* models = catalog["models"].array();
    if (!models) return;
    digest.total = models->size();

    std::set<std::string_view> routes;
    for (const auto& model : *models) {
        // The slug of a relay service's model begins with a short name for the service, as in
        // "mine--gpt-5.5".
        const auto* slug = model["slug"].string();
        const auto dashes = slug ? slug->find("--") : std::string::npos;
        if (dashes == std::string::npos || dashes == 0 || dashes + 2 == slug->size()) continue;
        ++digest.injected;
        if (!routes.insert(std::string_view(*slug).substr(0, dashes)).second) continue;

        // The display name of such a model is "<service> · <model>".
        const auto* name = model["display_name"].string();
        const auto dot = name ? name->find(" · ") : std::string::npos;
        if (dot == std::string::npos) continue;
        const auto label = text::trim(std::string_view(*name).substr(0, dot));
        if (!label.empty()) digest.relay_labels.emplace_back(label);
    }
}

std::optional<CatalogDigest> catalog_of(const DigestInput& input) {
    const auto path = input.config.root()["model_catalog_json"].string();
    if (!path) return {};
    CatalogDigest digest{.path = *path, .ours = codex_merge::is_our_model_catalog(*path)};
    digest.readable = !digest.ours || input.catalog;
    if (digest.ours && input.catalog) count_models(*input.catalog, digest);
    return digest;
}

ModelDigest model_of(const DigestInput& input) {
    const auto& config = input.config.root();
    const auto service_tier = config["service_tier"].string();
    const auto tier = text::trim(service_tier ? std::string_view(*service_tier) : "");
    return {
        .model = config["model"].string(),
        .reasoning_effort = config["model_reasoning_effort"].string(),
        .context_window = config["model_context_window"].integer(),
        .auto_compact_limit = config["model_auto_compact_token_limit"].integer(),
        .service_tier = service_tier,
        .service_tier_is_faster = tier == "fast" || tier == "ultrafast",
        .disable_response_storage = config["disable_response_storage"].boolean(),
        .approval_policy = config["approval_policy"].string(),
        .sandbox_mode = config["sandbox_mode"].string(),
        .catalog = catalog_of(input),
        .billing_threshold = 272'000,
    };
}

// ---- Scope

std::string executable_name(std::string_view command) {
    // Cut off the options and mask secrets in the rest, because the text may contain arguments
    // besides the program's name.
    const auto program = codex::mask_secrets_within(command.substr(0, command.find(" -")));
    const std::string trimmed(text::trim(program));
    const auto name = paths::name_of(trimmed);
    return name && !name->empty() ? *name : trimmed;
}

// Returns "review" for ".../review/SKILL.md".
std::string skill_display_name(const std::string& path) {
    const auto folder = paths::parent_of(path);
    const auto name = folder ? paths::name_of(*folder) : std::nullopt;
    return name && !name->empty() ? *name : path;
}

bool is_enabled(const toml::Item& entry) {
    return entry["enabled"].boolean().value_or(true);
}

std::vector<ToggleEntry> skills_of(const DigestInput& input) {
    std::vector<ToggleEntry> skills;
    const auto& config = input.config.root()["skills"]["config"];
    if (config.is_table_or_inline()) return skills;
    for (const auto& entry : config.items()) {
        const auto path = entry["path"].string();
        if (!path) continue;
        const bool managed = input.skills_folder && paths::is_inside(*path, *input.skills_folder);
        skills.push_back({skill_display_name(*path), is_enabled(entry), managed});
    }
    return skills;
}

std::optional<std::string> notify_of(const toml::Item& notify) {
    if (const auto command = notify.string()) return executable_name(*command);
    if (notify.kind() != toml::Kind::array || notify.size() == 0) return {};
    const auto program = notify.items().front().string();
    if (!program) return {};
    const auto name = executable_name(*program);
    return notify.size() == 1 ? name : name + " …";
}

ScopeDigest scope_of(const DigestInput& input) {
    constexpr std::array<std::string_view, 17> covered = {
        "model",
        "model_provider",
        "model_providers",
        "model_reasoning_effort",
        "model_context_window",
        "model_auto_compact_token_limit",
        "model_catalog_json",
        "service_tier",
        "disable_response_storage",
        "approval_policy",
        "sandbox_mode",
        "projects",
        "mcp_servers",
        "plugins",
        "skills",
        "features",
        "notify",
    };
    const auto& config = input.config.root();
    ScopeDigest scope{.skills = skills_of(input), .notify = notify_of(config["notify"])};

    for (const auto& project : entries(config["projects"])) {
        scope.trusted_projects.push_back({project.key(), project["trust_level"].string()});
    }
    for (const auto& server : entries(config["mcp_servers"])) {
        const auto& name = server.key();
        scope.mcp_servers.push_back({name, server["command"].string().transform(executable_name),
                                     is_enabled(server),
                                     name == "korvel_hub" || name == "ask_teammate"});
    }
    for (const auto& plugin : entries(config["plugins"])) {
        scope.plugins.push_back({plugin.key(), is_enabled(plugin), false});
    }
    for (const auto& feature : entries(config["features"])) {
        if (const auto enabled = feature.boolean()) {
            scope.features.push_back({feature.key(), *enabled, false});
        }
    }
    for (const auto& item : config.items()) {
        if (std::ranges::find(covered, item.key()) != covered.end()) continue;
        if (item.kind() == toml::Kind::array_of_tables) continue;
        (item.is_table_or_inline() ? scope.other_sections : scope.other_top_keys)
            .push_back(item.key());
    }
    return scope;
}

// ---- Reset

// Joins those of the names for which `exists` returns true. Returns nothing if there are none.
std::optional<std::string> present(std::span<const std::string_view> names,
                                   const std::function<bool(std::string_view)>& exists) {
    std::string list;
    for (const auto name : names) {
        if (!exists(name)) continue;
        if (!list.empty()) list += "、";
        list += name;
    }
    return list.empty() ? std::nullopt : std::optional(list);
}

ResetPlan reset_plan(const DigestInput& input, const CodexConfigDigest& digest) {
    const auto& config = input.config.root();
    const auto& scope = digest.scope;
    const auto& catalog = digest.model.catalog;
    ResetPlan plan;

    const auto remove = [&](std::string code, std::optional<std::string> detail) {
        if (detail) plan.removes.push_back({std::move(code), std::nullopt, std::move(detail)});
    };
    remove("provider", present(std::array{korvel_provider, old_korvel_provider}, [&](auto id) {
               return id == old_korvel_provider
                          ? config["model_providers"][id].exists()
                          : codex_merge::config_written_by(input.config, id).has_value();
           }));
    remove("topKeys",
           present(codex_merge::provider_settings, [&](auto key) { return config[key].exists(); }));
    if (catalog && catalog->ours) plan.removes.push_back({"modelCatalog", catalog->injected});
    remove("authFields", present(codex::replaced_auth_fields,
                                 [&](auto key) { return input.auth && input.auth->find(key); }));
    const auto managed_servers = std::ranges::count(scope.mcp_servers, true, &McpEntry::managed);
    if (managed_servers > 0) plan.removes.push_back({"hubMcp"});
    plan.available = !plan.removes.empty();
    plan.removes.push_back({"service"});

    const auto keep = [&](std::string code, std::size_t count) {
        if (count > 0) plan.keeps.push_back({std::move(code), count});
    };
    keep("trustedProjects", scope.trusted_projects.size());
    keep("mcpServers", scope.mcp_servers.size() - managed_servers);
    keep("plugins", scope.plugins.size());
    keep("skills", scope.skills.size());
    keep("otherProviders", digest.route.other_providers.size());
    if (scope.notify) plan.keeps.push_back({"notify"});
    keep("otherSettings", scope.other_top_keys.size() + scope.other_sections.size());
    plan.keeps.push_back({"sessions"});
    return plan;
}

}  // namespace

CodexConfigDigest digest_of(const DigestInput& input) {
    CodexConfigDigest digest{
        .parsed = true,
        .route = route_of(input),
        .model = model_of(input),
        .scope = scope_of(input),
    };
    digest.reset = reset_plan(input, digest);
    return digest;
}

}  // namespace desktop_lib::commands::codex_digest
