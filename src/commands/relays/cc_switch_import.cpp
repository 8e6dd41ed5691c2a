#include "commands/relays/cc_switch_import.h"

#include "base/files.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "base/toml/document.h"
#include "base/url.h"
#include "commands/relays/custom_relay/editing.h"
#include "commands/relays/services/rules.h"

namespace desktop_lib::commands::cc_switch_import {

using custom_relay::CustomRelayStore;
using namespace std::chrono_literals;

namespace {

// A model service in CC Switch's list, as the page gets it. The API key is left out, because the
// page doesn't need it: the import reads the key from CC Switch's database.
struct CcSwitchCandidate {
    std::string id;
    std::string name;
    std::string base_url;
    bool has_api_key = false;
    bool blocked = false;
    std::optional<std::string> note;  // Why it can't be imported.

    static constexpr auto fields = std::tuple{
        json::required("id", &CcSwitchCandidate::id),
        json::required("name", &CcSwitchCandidate::name),
        json::required("baseUrl", &CcSwitchCandidate::base_url),
        json::required("hasApiKey", &CcSwitchCandidate::has_api_key),
        json::required("blocked", &CcSwitchCandidate::blocked),
        json::optional("note", &CcSwitchCandidate::note),
    };
};

struct CcSwitchScan {
    bool installed = false;
    std::vector<CcSwitchCandidate> candidates;
    std::optional<std::string> message;

    static constexpr auto fields = std::tuple{
        json::required("installed", &CcSwitchScan::installed),
        json::required("candidates", &CcSwitchScan::candidates),
        json::optional("message", &CcSwitchScan::message),
    };
};

struct CcSwitchImportItem {
    std::string id;
    std::string name;
    std::string base_url;  // Not used: the address comes from CC Switch's database.

    static constexpr auto fields = std::tuple{
        json::required("id", &CcSwitchImportItem::id),
        json::required("name", &CcSwitchImportItem::name),
        json::required("baseUrl", &CcSwitchImportItem::base_url),
    };
};

struct SkippedItem {
    std::string name;
    std::string reason;

    static constexpr auto fields = std::tuple{
        json::required("name", &SkippedItem::name),
        json::required("reason", &SkippedItem::reason),
    };
};

struct CcSwitchImport {
    std::uint64_t imported = 0;
    std::vector<SkippedItem> skipped;
    custom_relay::CustomRelaySummary summary;

    static constexpr auto fields = std::tuple{
        json::required("imported", &CcSwitchImport::imported),
        json::required("skipped", &CcSwitchImport::skipped),
        json::required("summary", &CcSwitchImport::summary),
    };
};

// ---- CC Switch's database

struct Provider {
    std::string id, name, base_url, api_key, website_url;
};

std::filesystem::path database_path() {
    return paths::home_folder().value_or("") / ".cc-switch/cc-switch.db";
}

// Returns the address of the provider that a Codex configuration ("config.toml") uses.
std::string address_in(const std::string& config) {
    try {
        const auto document = toml::parse(config);
        const auto& root = document.root();
        const auto active = root["model_provider"].string().value_or("");
        return root["model_providers"][active]["base_url"].string().value_or("");
    } catch (const Failure&) {
        return "";
    }
}

std::vector<Provider> read_providers() {
    std::vector<Provider> providers;
    const auto database = sqlite::Database::open_read_only(database_path(), 5s);
    for (const auto& row : database.query("SELECT id, name, settings_config, website_url "
                                          "FROM providers WHERE app_type = 'codex'")) {
        const auto columns =
            row.read_if_fits<std::string, std::string, std::string, std::optional<std::string>>();
        if (!columns) continue;
        const auto& [id, name, settings_text, website] = *columns;
        const auto settings = json::try_parse(settings_text).value_or(json::Value());
        const auto* key = settings["auth"]["OPENAI_API_KEY"].string();
        const auto* config = settings["config"].string();
        providers.push_back({.id = id,
                             .name = name,
                             .base_url = config ? address_in(*config) : "",
                             .api_key = key ? std::string(text::trim(*key)) : "",
                             .website_url = website.value_or("")});
    }
    return providers;
}

// ---- Listing the services

CcSwitchCandidate candidate_of(const Provider& provider) {
    CcSwitchCandidate candidate{.id = provider.id,
                                .name = provider.name,
                                .base_url = without_secrets(provider.base_url),
                                .has_api_key = !provider.api_key.empty()};
    try {
        custom_relay::normalize_base_url(provider.base_url);
    } catch (const Failure& failure) {
        candidate.blocked = true;
        candidate.note = failure.message();
    }
    return candidate;
}

CcSwitchScan scan() {
    CcSwitchScan result{.installed = files::is_file(database_path())};
    if (!result.installed) return result;
    try {
        for (const auto& provider : read_providers()) {
            result.candidates.push_back(candidate_of(provider));
        }
    } catch (const Failure& failure) {
        log_line("[cc-switch] {}", failure.message());
        result.message = "无法读取 CC Switch 的配置，请稍后重试";
    }
    return result;
}

// ---- Importing

std::string website_of(const Provider& provider) {
    try {
        return custom_relay::normalize_website_url(provider.website_url);
    } catch (const Failure&) {
        return "";  // Leave out an invalid website: it is only a link.
    }
}

// Adds a model service from CC Switch to the user's relay services. Takes the address from CC
// Switch's database, not from the page. A page that could choose the address could have the API key
// sent to any server.
void import_provider(CustomRelayStore& store, const std::string& owner, const std::string& name,
                     const Provider& provider) {
    const auto allowed_name = custom_relay::sanitize_name_for_import(name);
    if (allowed_name.empty()) throw Failure("该配置没有可用的名称");
    const auto base_url = custom_relay::normalize_base_url(provider.base_url);
    const auto* account = store.bucket(owner);
    if (account && std::ranges::count(account->services, base_url,
                                      &custom_relay::CustomRelayService::base_url) > 0) {
        throw Failure("列表中已存在相同地址的中转站");
    }
    if (provider.api_key.empty()) throw Failure("未读到该配置的 API Key");
    const auto free_name = custom_relay::dedupe_name_for(store, owner, allowed_name);
    if (!free_name) throw Failure("同名的中转站过多，无法自动重命名");
    custom_relay::apply_save(store, owner,
                             {.name = *free_name,
                              .base_url = base_url,
                              .api_key = provider.api_key,
                              .website_url = website_of(provider)});
}

CcSwitchImport import_services(App& app, const std::string& owner_user_id,
                               const std::vector<CcSwitchImportItem>& items) {
    const std::scoped_lock lock(custom_relay::mutation_lock());
    const auto owner = custom_relay::checked_owner(owner_user_id);
    const auto path = custom_relay::store_path(app);
    auto store = custom_relay::read_store(path);
    std::vector<Provider> providers;
    try {
        providers = read_providers();
    } catch (const Failure& failure) {
        log_line("[cc-switch] {}", failure.message());
    }

    CcSwitchImport result;
    for (const auto& item : items) {
        try {
            const auto provider = std::ranges::find(providers, item.id, &Provider::id);
            if (provider == providers.end()) throw Failure("未读到该配置的 API Key");
            import_provider(store, owner, item.name, *provider);
            ++result.imported;
        } catch (const Failure& failure) {
            result.skipped.push_back({item.name, failure.message()});
        }
    }
    if (result.imported > 0) custom_relay::write_store(path, store);
    result.summary = summary_of(store, owner);
    return result;
}

}  // namespace

void add_commands(Commands& commands) {
    commands.in_order("scan_cc_switch_codex_providers", scan);
    commands.in_order("import_cc_switch_codex_providers", import_services, "ownerUserId", "items");
}

}  // namespace desktop_lib::commands::cc_switch_import
