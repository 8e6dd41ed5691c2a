#include "commands/codex/catalog/codex_catalog.h"

#include "base/files.h"
#include "base/json/json_file.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/toml/document.h"
#include "commands/codex/app/codex_app.h"
#include "commands/codex/catalog/app_server.h"
#include "commands/codex/catalog/codex_context_window.h"
#include "commands/codex/catalog/source.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/home.h"
#include "commands/codex/tool/program.h"

namespace desktop_lib::commands::codex_catalog {

using std::filesystem::path;

namespace {

constexpr auto pointer_key = "model_catalog_json", effort_key = "model_reasoning_effort";

// Identifies the Codex program that returned the models for Korvel's list. If that program has
// changed since, the list is outdated.
struct CatalogMeta {
    std::string path;
    std::uint64_t len = 0;
    std::uint64_t modified_nanos = 0;
    std::optional<std::string> fallback_version;

    bool operator==(const CatalogMeta&) const = default;
    static constexpr auto fields = std::tuple{
        json::required("path", &CatalogMeta::path),
        json::required("len", &CatalogMeta::len),
        json::required("modifiedNanos", &CatalogMeta::modified_nanos),
        json::left_out("fallbackVersion", &CatalogMeta::fallback_version),
    };
};

path meta_path() {
    return codex::codex_dir() / ".korvel-model-catalog.meta.json";
}

CatalogMeta meta_of(const std::optional<path>& executable,
                    const std::optional<std::string>& fallback_version) {
    const auto stamp = executable ? stamp_of(*executable) : Stamp();
    return {stamp.path, stamp.len, stamp.modified_nanos, fallback_version};
}

std::optional<CatalogMeta> read_meta() {
    try {
        const auto text = files::read_if_exists(meta_path());
        return text ? std::optional(json::read<CatalogMeta>(*text)) : std::nullopt;
    } catch (const Failure&) {
        return std::nullopt;
    }
}

// Returns the path at which Codex looks for its list of models, according to its configuration.
std::optional<std::string> read_pointer() {
    try {
        const auto config = codex_config::read();
        return config ? config->root()[pointer_key].string() : std::nullopt;
    } catch (const Failure&) {
        return std::nullopt;
    }
}

bool is_ours(const std::optional<std::string>& pointer) {
    return pointer && codex_merge::is_our_model_catalog(*pointer);
}

void edit_config(const std::function<void(codex_config::Session&)>& change, bool create) {
    codex_config::edit({.scope = codex_config::Removals{.top_keys = {pointer_key, effort_key}},
                        .who = "desktop",
                        .create_home = create,
                        .skip_if_missing = !create},
                       change);
}

// Returns the models that Codex's menu shows before Korvel writes a new list.
std::vector<std::string> listed_before(const Source& source) {
    if (is_ours(read_pointer())) {
        // If Korvel's list can't be read, Codex can't read it either, and the menu shows Codex's
        // own models.
        const auto present = json::try_parse_file(codex::model_catalog_path()).value_or(nullptr);
        if (const auto* entries = present["models"].array()) return listed(*entries);
    }
    return listed(source.models);
}

// Throws a Failure if Codex refuses the list. If the list is broken, Codex's app-server reports no
// error, but returns its own models. To notice that, this function adds a model with a unique name
// to the list, and checks that the response contains it.
void check_with_codex(const path& executable, const Models& models, const path& cache) {
    const std::string unique = "korvel-probe";
    auto entries = models.entries();
    auto probe = *entries[0].object();
    probe.set("slug", unique);
    probe.set("supported_in_api", true);
    entries.push_back(std::move(probe));

    files::make_folders(cache);
    const files::TemporaryFolder home(cache, "codex-home-");
    const auto list = home.path() / "models.json";
    files::write_atomic(list, json::write(json::Object{{"models", std::move(entries)}}));
    toml::Document config;
    config.root().set(pointer_key, paths::text_of(list));
    config.root().set("check_for_update_on_startup", false);
    files::write_atomic(home.path() / "config.toml", config.text());

    std::set<std::string> offered;
    for (const auto& model : query_model_list(executable, home.path())) {
        if (const auto* name = model["model"].string()) offered.insert(*name);
    }
    auto wanted = models.wanted();
    wanted.push_back(unique);
    for (const auto& slug : wanted) {
        if (!offered.contains(slug)) {
            throw Failure(fmt::format("当前工具拒绝读取模型列表：{}", slug));
        }
    }
}

Models build(App& app, const Source& source, const std::vector<CatalogInjectionSpec>& specs,
             const std::optional<std::vector<std::string>>& menu_models) {
    Models models(source.models);
    models.show_only(menu_models.value_or(std::vector<std::string>()));
    for (const auto& spec : specs) models.inject(spec);

    const auto windows = codex_context_window::read_config(app);
    if (windows.mode == codex_context_window::WindowMode::per_model) {
        models.set_windows(windows.per_model);
    }
    return models;
}

// Makes Codex use Korvel's list of models. If the user has chosen a model that the menu has lost,
// replaces it with the first one of the menu. `before` is the previous menu.
void use_catalog(const Models& models, const std::vector<std::string>& before) {
    const auto pointer = paths::text_of(std::filesystem::absolute(codex::model_catalog_path()));
    edit_config(
        [&](codex_config::Session& session) {
            auto& root = session.document.root();
            const bool is_lost = models.has_lost(root["model"].string().value_or(""), before);
            if (root[pointer_key].string() == pointer && !is_lost) return session.mark_unchanged();
            root.set(pointer_key, pointer);
            if (!is_lost) return;
            root.set("model", models.wanted().front());
            // Codex sets this effort if the user chooses a model that has no efforts.
            if (root[effort_key].string() == "none") root.remove(effort_key);
        },
        true);
}

void write(const std::string& text, const CatalogMeta& meta, const Models& models,
           const std::vector<std::string>& before) {
    const auto catalog = codex::model_catalog_path();
    try {
        files::make_folders(catalog.parent_path());
        files::write_atomic(catalog, text);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("写入模型目录失败: {}", failure.message()));
    }
    use_catalog(models, before);
    try {
        files::write_atomic(meta_path(), json::to_text(meta));
    } catch (const Failure& failure) {
        throw Failure(fmt::format("写入模型目录失败: {}", failure.message()));
    }
}

bool holds(const path& file, const std::string& text) {
    try {
        return files::read_if_exists(file) == text;
    } catch (const SystemFailure&) {
        return false;
    }
}

// ---- Checking whether the list is outdated

struct RefreshStatus {
    bool managed = false;
    bool refresh_needed = false;

    static constexpr std::string_view contract_name = "CatalogRefreshStatus";
    static constexpr auto fields = std::tuple{
        json::required("managed", &RefreshStatus::managed),
        json::required("refreshNeeded", &RefreshStatus::refresh_needed),
    };
};

RefreshStatus refresh_status() {
    const auto outdated = [] {
        const auto meta = read_meta();
        if (!meta || !files::is_file(codex::model_catalog_path())) return true;
        try {
            return *meta != meta_of(codex::resolve_catalog_source_bin(), std::nullopt);
        } catch (const Failure&) {
            // No Codex is installed, so there can't be a newer list of models.
            return false;
        }
    };
    return {is_ours(read_pointer()), outdated()};
}

// Makes Codex show its own models again.
void clear_codex_model_catalog() {
    if (!files::is_folder(codex::codex_dir())) return;  // Codex has never run.
    edit_config(
        [](codex_config::Session& session) {
            auto& root = session.document.root();
            if (!is_ours(root[pointer_key].string())) return session.mark_unchanged();
            root.remove(pointer_key);
        },
        false);
}

struct AppliedCatalog {
    std::size_t injected = 0;  // Models of relay services.
    std::string path;
    std::size_t total_models = 0;
    std::vector<std::string> added_models;  // New in the menu.
    std::vector<int> running_app_servers;   // Processes that still use the old list.

    static constexpr auto fields = std::tuple{
        json::required("injected", &AppliedCatalog::injected),
        json::required("path", &AppliedCatalog::path),
        json::required("totalModels", &AppliedCatalog::total_models),
        json::required("addedModels", &AppliedCatalog::added_models),
        json::required("runningAppServers", &AppliedCatalog::running_app_servers),
    };
};

AppliedCatalog apply_codex_model_catalog(
    App& app, const std::vector<CatalogInjectionSpec>& specs,
    const std::optional<std::vector<std::string>>& menu_models) {
    static std::mutex applying;
    const std::scoped_lock lock(applying);

    const auto source = read_source(app);
    const auto models = build(app, source, specs, menu_models);
    const auto text = json::write(json::Object{{"models", models.entries()}});
    const auto meta = meta_of(source.executable, source.fallback_version);
    const auto catalog = codex::model_catalog_path();

    AppliedCatalog result = {
        .injected = models.injected(),
        .path = paths::text_of(catalog),
        .total_models = models.entries().size(),
        .running_app_servers = codex_app::app_servers(),
    };
    const bool named = read_pointer() == paths::text_of(std::filesystem::absolute(catalog));
    if (named && read_meta() == meta && holds(catalog, text)) {
        // The user may have chosen a lost model in a Codex that still shows an earlier menu.
        use_catalog(models, models.wanted());
        return result;
    }

    if (source.executable) {
        try {
            check_with_codex(*source.executable, models, app.folders().cache);
        } catch (const Failure& failure) {
            // Codex has refused the new list. It may also refuse the list that its configuration
            // names now, and then it wouldn't start. So remove that list from the configuration,
            // unless this same Codex program has accepted it before.
            if (source.fallback_version || read_meta() != meta) clear_codex_model_catalog();
            if (!source.fallback_version) throw;
            // This isn't an error: a Codex that is too old to return its models may also refuse our
            // list. It works with its own models.
            log_line("[codex-catalog] Codex keeps its own list: {}", failure.message());
            return {.path = result.path, .running_app_servers = result.running_app_servers};
        }
    }
    const auto before = listed_before(source);
    write(text, meta, models, before);
    menu_has_changed().notify();
    for (const auto& slug : listed(models.entries())) {
        if (std::ranges::find(before, slug) == before.end()) result.added_models.push_back(slug);
    }
    return result;
}

}  // namespace

ModelWindows read_codex_model_windows(App& app,
                                      const std::optional<std::vector<std::string>>& menu_models) {
    Models models(read_source(app).models);
    models.show_only(menu_models.value_or(std::vector<std::string>()));
    auto windows = models.windows();
    if (windows.empty()) throw Failure("读取模型信息失败");
    const auto least = std::ranges::min_element(windows, {}, &ModelWindow::default_window);
    const auto min_window = least->default_window;
    return {std::move(windows), min_window};
}

Wakeup& menu_has_changed() {
    static Wakeup wakeup;
    return wakeup;
}

void add_commands(Commands& commands) {
    commands.in_background("apply_codex_model_catalog", apply_codex_model_catalog, "specs",
                           "menuModels");
    commands.set_unexpected_error_text("apply_codex_model_catalog", "写入模型目录失败: {}");
    commands.in_background("clear_codex_model_catalog", clear_codex_model_catalog);
    commands.set_unexpected_error_text("clear_codex_model_catalog", "清理模型目录失败: {}");
    commands.in_background("codex_model_catalog_refresh_status", refresh_status);
    commands.set_unexpected_error_text("codex_model_catalog_refresh_status",
                                       "检查模型目录失败: {}");
    commands.in_background("read_codex_model_windows", read_codex_model_windows, "menuModels");
    commands.set_unexpected_error_text("read_codex_model_windows", "读取模型信息失败");
}

}  // namespace desktop_lib::commands::codex_catalog
