#include "commands/codex/catalog/zelvo_models.h"

#include "base/files.h"
#include "base/guarded.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "base/toml/document.h"
#include "commands/codex/catalog/app_server.h"
#include "commands/codex/catalog/source.h"
#include "commands/codex/home.h"
#include "commands/codex/tool/program.h"

namespace desktop_lib::commands::zelvo_models {

using codex_catalog::Stamp;
using codex_catalog::stamp_of;

std::optional<std::string> non_blank(std::optional<std::string> text) {
    return text && !text::trim(*text).empty() ? text : std::nullopt;
}

namespace {

struct Cached {
    std::array<Stamp, 3> key;  // The stamps of Codex, its configuration and our list of models.
    std::vector<CodexModelOption> options;
};
Guarded<std::optional<Cached>>& cache() {
    static Guarded<std::optional<Cached>> cache;
    return cache;
}

std::optional<std::string> non_blank_text(const json::Value& value) {
    const auto* text = value.string();
    return text ? non_blank(*text) : std::nullopt;
}

struct CodexModelsSnapshot {
    std::vector<CodexModelOption> models;
    CodexModelSelection current;

    static constexpr auto fields = std::tuple{
        json::required("models", &CodexModelsSnapshot::models),
        json::required("current", &CodexModelsSnapshot::current),
    };
};

std::string read_config(const std::filesystem::path& codex_home) {
    try {
        return files::read(codex_home / "config.toml");
    } catch (const Failure&) {
        return {};
    }
}

// Replaces the defaults in `current` with the model and the effort that the thread uses.
void apply_thread(const std::filesystem::path& codex_home, std::string_view thread,
                  CodexModelSelection& current) {
    using namespace std::chrono_literals;
    try {
        const auto database =
            sqlite::Database::open_read_only(codex::state_db_path(codex_home), 1500ms);
        for (const auto& row : database.query(
                 "select model, reasoning_effort from threads where id = ?1", {thread})) {
            const auto column = [&](int number) -> std::optional<std::string> {
                try {
                    return non_blank(row.get<std::optional<std::string>>(number));
                } catch (const sqlite::Error&) {
                    return std::nullopt;
                }
            };
            if (auto model = column(0)) current.model = std::move(model);
            if (auto effort = column(1)) current.effort = std::move(effort);
            return;
        }
    } catch (const Failure&) {
        // If the thread can't be read, keep the defaults.
    }
}

CodexModelsSnapshot codex_models(const std::optional<std::string>& thread) {
    const auto codex_home = codex::codex_dir();
    CodexModelsSnapshot snapshot;
    snapshot.models = model_options(codex::resolve_catalog_source_bin(), codex_home);
    snapshot.current = config_defaults(read_config(codex_home));
    if (thread && !text::trim(*thread).empty()) {
        apply_thread(codex_home, text::trim(*thread), snapshot.current);
    }
    if (!snapshot.current.model) {
        const auto chosen = std::ranges::find(snapshot.models, true, &CodexModelOption::is_default);
        if (chosen != snapshot.models.end()) snapshot.current.model = chosen->id;
    }
    return snapshot;
}

}  // namespace

std::optional<CodexModelOption> option_of(const json::Value& entry) {
    if (!entry.object() || entry["hidden"].boolean() == true) return std::nullopt;
    const auto id = non_blank_text(entry.object()->find("model") ? entry["model"] : entry["slug"]);
    if (!id) return std::nullopt;

    CodexModelOption option{.id = *id, .name = non_blank_text(entry["displayName"]).value_or(*id)};
    if (const auto* efforts = entry["supportedReasoningEfforts"].array()) {
        for (const auto& effort : *efforts) {
            const bool named = effort.object() && effort.object()->find("reasoningEffort");
            const auto* text = effort[named ? "reasoningEffort" : "effort"].string();
            if (text) option.efforts.push_back(*text);
        }
    }
    const auto first = option.efforts.empty() ? "medium" : option.efforts[0];
    option.default_effort = non_blank_text(entry["defaultReasoningEffort"]).value_or(first);
    option.is_default = entry["isDefault"].boolean().value_or(false);
    return option;
}

std::vector<CodexModelOption> model_options(const std::filesystem::path& executable,
                                            const std::filesystem::path& codex_home) {
    const std::array key = {stamp_of(executable), stamp_of(codex_home / "config.toml"),
                            stamp_of(codex_home / ".korvel-model-catalog.json")};
    const auto known = cache().with_even_broken([&](const auto& cached) {
        return cached && cached->key == key ? std::optional(cached->options) : std::nullopt;
    });
    if (known) return *known;

    std::vector<CodexModelOption> options;
    for (const auto& entry : codex_catalog::query_model_list(executable, codex_home)) {
        if (auto option = option_of(entry)) options.push_back(std::move(*option));
    }
    if (options.empty()) throw Failure("当前工具没有返回任何可选模型");
    std::optional fresh = Cached{key, options};
    cache().with_even_broken([&](auto& cached) { cached.swap(fresh); });
    return options;
}

CodexModelSelection config_defaults(const std::string& config_text) {
    try {
        const auto config = toml::parse(config_text);
        return {non_blank(config.root()["model"].string()),
                non_blank(config.root()["model_reasoning_effort"].string())};
    } catch (const Failure&) {
        return {};
    }
}

void add_commands(Commands& commands) {
    commands.in_background("zelvo_codex_models", codex_models, "codexThreadId");
}

}  // namespace desktop_lib::commands::zelvo_models
