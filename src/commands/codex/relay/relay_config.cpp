#include "commands/codex/relay/relay_config.h"

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "commands/codex/catalog/codex_context_window.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/relay/saved_settings.h"
#include "commands/codex/threads/provider_alias.h"
#include "commands/network/network_route/network_route.h"

namespace desktop_lib::commands::codex {

using codex_config::Session;
using codex_merge::ConfigChange;
using codex_merge::korvel_provider;
using codex_merge::old_korvel_provider;

namespace {

constexpr auto writer = codex_merge::korvel_writer;

// The smallest context window that Korvel writes into Codex's configuration. Codex's default is
// better than a smaller one.
constexpr std::int64_t least_context_window = 272'000;

bool names_our_catalog(const toml::Item& path) {
    const auto text = path.string();
    return text && codex_merge::is_our_model_catalog(*text);
}

// Returns the model that Codex is to use. If Codex already uses Korvel's provider, keeps the model
// in its configuration, because the user may have chosen that in Codex.
std::string chosen_model(const toml::Document& document, const RelayConfig& config) {
    const auto& root = document.root();
    const auto& catalog = root["model_catalog_json"];
    const auto model = root["model"].string();

    const bool is_ours = root["model_provider"].string() == korvel_provider &&
                         codex_merge::config_written_by(document, korvel_provider) == writer;
    const bool overruled =
        root["profile"].exists() || (catalog.exists() && !names_our_catalog(catalog));
    const bool keeps = is_ours && !overruled && model && !text::trim(*model).empty();
    return keeps ? *model : config.model;
}

// Changes the user's settings in Codex's configuration that would keep Codex from using Korvel.
// Returns the changes.
std::vector<ConfigChange> remove_obstacles(toml::Item& root) {
    std::vector<ConfigChange> changes;
    if (const auto profile = root["profile"].string()) {
        root.remove("profile");
        changes.push_back(
            {"removed_profile_pointer",
             fmt::format("已移除配置档案选择 profile = \"{}\"（该档案本身已保留）", *profile),
             "配置档案会覆盖中转设置，导致 Korvel 配置不生效"});
    }
    if (auto& providers = root["model_providers"]; providers.is_table_or_inline()) {
        for (auto& provider : providers.items()) {
            if (provider["wire_api"].string() != "chat") continue;
            provider.set("wire_api", "responses");
            changes.push_back(
                {"rewrote_wire_api",
                 fmt::format("已将服务商 {} 的 wire_api 由 \"chat\" 更正为 \"responses\"",
                             provider.key()),
                 "当前工具版本不再支持 \"chat\"，保留它会导致整个配置文件无法加载"});
        }
    }
    if (const auto& catalog = root["model_catalog_json"];
        catalog.exists() && !names_our_catalog(catalog)) {
        root.remove("model_catalog_json");
        changes.push_back({"removed_external_model_catalog",
                           "已解除原有自定义模型列表的引用，原目录文件已保留",
                           "原有模型列表会覆盖当前服务的模型菜单，需重启当前工具后更新"});
    }
    return changes;
}

void set_context_window(toml::Item& root, App& app) {
    root.remove("model_context_window");
    root.remove("model_auto_compact_token_limit");

    const auto setting = codex_context_window::read_config(app);
    if (setting.mode != codex_context_window::WindowMode::global) return;
    const auto window = static_cast<std::int64_t>(setting.global.value_or(0));
    if (window >= least_context_window) root.set("model_context_window", window);
}

void write_provider(toml::Item& root, const RelayConfig& config) {
    auto& providers = root.ensure_parent("model_providers");
    if (!providers.is_table()) throw Failure("config.toml 中 model_providers 不是表");
    auto& provider = providers.ensure_table(korvel_provider);
    if (!provider.is_table()) throw Failure("config.toml 中 provider 节点不是表");

    provider.clear();
    provider.set("name", config.provider_name);
    provider.set("base_url", config.base_url);
    provider.set("wire_api", "responses");
    provider.set("supports_websockets", false);
    provider.set("requires_openai_auth", false);
    provider.set("experimental_bearer_token", config.api_key);
    auto headers = toml::inline_table({{"x-openai-actor-authorization", "codex-relay"}});
    for (const auto& [name, value] : network_route::client_headers()) headers.set(name, value);
    provider.set("http_headers", std::move(headers));
    provider.set("request_max_retries", 4);
    provider.set("stream_max_retries", 5);
    provider.set("stream_idle_timeout_ms", 300'000);
}

// Switches Codex's memories on, unless the user has set these options.
void seed_memories_defaults(toml::Item& root) {
    const auto seed = [](toml::Item& table, std::string_view key, bool value) {
        if (table.is_table_or_inline() && !table[key].exists()) table.set(key, value);
    };
    seed(root.ensure_table("features"), "memories", true);

    auto& memories = root.ensure_table("memories");
    seed(memories, "generate_memories", true);
    seed(memories, "use_memories", true);
    // Codex still accepts this older name of `disable_on_external_context`, so the user may have
    // set it.
    if (!memories["no_memories_if_mcp_or_web_search"].exists()) {
        seed(memories, "disable_on_external_context", false);
    }
}

}  // namespace

std::vector<ConfigChange> write_config_toml(const RelayConfig& config, App& app) {
    std::vector<ConfigChange> changes;
    const codex_config::Intent intent{.scope = codex_config::Provider{std::string(korvel_provider)},
                                      .who = writer};
    codex_config::edit(intent, [&](Session& session) {
        auto& root = session.document.root();
        const auto model = chosen_model(session.document, config);
        changes = remove_obstacles(root);

        root.set("model_provider", korvel_provider);
        root.set("model", model);
        root.set("disable_response_storage", true);
        set_context_window(root, app);
        write_provider(root, config);
        seed_memories_defaults(root);
    });
    return changes;
}

namespace {

// Removes a provider from Codex's configuration. If Codex uses that provider, also removes the
// settings that belong to it, such as the model.
void remove_provider(toml::Item& root, const std::string& id) {
    if (root["model_provider"].string() == id) {
        for (const auto key : codex_merge::provider_settings) root.remove(key);
    }
    codex_config::remove_provider(root, id);
}

bool unlink_model_catalog(toml::Item& root) {
    return names_our_catalog(root["model_catalog_json"]) && root.remove("model_catalog_json");
}

}  // namespace

void cleanup_config_to_official() {
    const codex_config::Intent intent{
        .scope = codex_config::Removals{}, .who = writer, .skip_if_missing = true};
    codex_config::edit(intent, [](Session& session) {
        auto& root = session.document.root();
        std::vector<std::string> ids;
        if (codex_merge::config_written_by(session.document, korvel_provider)) {
            ids.emplace_back(korvel_provider);
        }
        if (root["model_providers"][old_korvel_provider].exists())
            ids.emplace_back(old_korvel_provider);

        for (const auto& id : ids) remove_provider(root, id);
        const bool unlinked = unlink_model_catalog(root);
        if (ids.empty() && !unlinked) return session.mark_unchanged();
        session.intent.scope = codex_config::Removals{.provider_ids = std::move(ids)};
        // Restore the user's settings in the same edit. Otherwise, Codex would find an incomplete
        // configuration if it started, or if Korvel ended, in between. Also add an alias, a
        // provider with which Codex can still open the threads of Korvel's provider.
        restore_user_settings(session.document);
        if (files::is_file(state_db_path(codex_dir()))) {
            codex_migrate::add_alias(session.document);
        }
    });
}

void remove_model_catalog() {
    const codex_config::Intent intent{.scope = codex_config::Removals{},
                                      .who = writer,
                                      .skip_if_missing = true,
                                      .skip_if_unreadable = true,
                                      .skip_if_busy = true};
    try {
        codex_config::edit(intent, [](Session& session) {
            if (!unlink_model_catalog(session.document.root())) session.mark_unchanged();
        });
        // Delete the list of models only if "config.toml" doesn't mention it any more. Searching
        // the text also finds a mention in a profile, and works if "config.toml" isn't valid TOML.
        const auto catalog = model_catalog_path();
        const auto config = files::read_if_exists(codex_dir() / "config.toml");
        if (!config || !config->contains(catalog.filename().native())) files::remove_file(catalog);
    } catch (const Failure& failure) {
        log_line("[codex] the list of models stays: {}", failure.message());
    }
}

void retire_stale_top_keys_on_startup(App& app) {
    const codex_config::Intent intent{.scope = codex_config::Removals{},
                                      .who = "desktop-retire-keys",
                                      .skip_if_missing = true,
                                      .skip_if_unreadable = true,
                                      .skip_if_busy = true};
    const auto retire = [&app](Session& session) {
        auto& root = session.document.root();
        const auto remove_if = [&root](std::string_view key, std::int64_t stale) {
            return root[key].integer() == stale && root.remove(key);
        };
        session.mark_unchanged();

        const auto provider = root["model_provider"].string();
        if (!provider || !codex_merge::config_written_by(session.document, *provider)) return;
        const auto setting = codex_context_window::read_config(app);
        if (setting.global || !setting.per_model.empty()) return;

        const bool window = remove_if("model_context_window", 1'000'000);
        const bool limit = remove_if("model_auto_compact_token_limit", 900'000);
        session.changed = window || limit;
    };

    try {
        if (codex_config::edit(intent, retire) != codex_config::Outcome::written) return;
        log_line(
            "已从 config.toml 摘掉我方上一版下发的 [\"model_context_window\", "
            "\"model_auto_compact_token_limit\"]（它们会把上下文推过上游 272000 "
            "的双倍计费线）");
    } catch (const codex_config::EditError& error) {
        const auto reason = error.step == codex_config::Step::verify
                                ? fmt::format("配置校验未通过({}),未做任何改动", error.cause)
                                : error.message();
        log_line("清理存量顶层键失败（不影响使用）: {}", reason);
    }
}

}  // namespace desktop_lib::commands::codex
