/*
 * Stores the user's context limits as one JSON value in the app's settings file, and lets the page
 * read and save them through two commands. A save first compares the limits with the windows of
 * the models in the menu, and only then changes the settings. `read_config` is the common way to
 * read: the command uses it here, and so does the code that builds Codex's list of models.
 */
#include "commands/codex/catalog/codex_context_window.h"

#include "bridge/cli_requests.h"
#include "commands/codex/catalog/codex_catalog.h"

namespace desktop_lib::commands::codex_context_window {

namespace {

constexpr auto settings_file = "settings.json";
constexpr auto settings_key = "codex.contextWindowOverride";

// A request with more tokens than this costs twice as much.
constexpr std::uint64_t billing_threshold = 272'000;

struct ContextWindowSetting {
    WindowMode mode;
    std::optional<std::uint64_t> global;
    std::map<std::string, std::uint64_t> per_model;
    // Needs the namespace, because inside the struct the bare name means this member, not the
    // constant.
    std::uint64_t billing_threshold = codex_context_window::billing_threshold;

    static constexpr auto fields = std::tuple{
        json::required("mode", &ContextWindowSetting::mode),
        json::optional("global", &ContextWindowSetting::global),
        json::required("perModel", &ContextWindowSetting::per_model),
        json::required("billingThreshold", &ContextWindowSetting::billing_threshold),
    };
};

ContextWindowSetting read_setting(App& app) {
    auto config = read_config(app);
    // Names no threshold, so that member keeps its initializer, 272,000.
    return {config.mode, config.global, std::move(config.per_model)};
}

// Checks lower bounds only. A limit for one model may exceed the model's maximum, because
// `Models::set_windows` caps it when the list is built. The global limit is compared with the
// smallest default in the menu: with defaults of 200,000 and 272,000, a global limit of 250,000
// passes.
void check(const WindowConfig& config, const codex_catalog::ModelWindows& windows) {
    if (config.global && *config.global < windows.min_window) {
        throw Failure(fmt::format("上下文上限不能低于默认值 {}。", windows.min_window));
    }
    for (const auto& [slug, window] : config.per_model) {
        const auto model =
            std::ranges::find(windows.models, slug, &codex_catalog::ModelWindow::slug);
        if (model == windows.models.end()) throw Failure(fmt::format("未知的模型：{}。", slug));
        if (window < model->default_window) {
            throw Failure(
                fmt::format("{} 的上限不能低于其默认值 {}。", slug, model->default_window));
        }
    }
}

void save_setting(App& app, const WindowConfig& config,
                  const std::optional<std::vector<std::string>>& menu_models,
                  const std::optional<std::string>& cli_request_id) {
    // Reading the windows blocks and can fail. Without limits there is nothing to compare, so such
    // a setting can be saved even if the models can't be read.
    if (config.global || !config.per_model.empty()) {
        check(config, codex_catalog::read_codex_model_windows(app, menu_models));
    }
    cli_requests::with_request_write(cli_request_id, [&] {
        auto& settings = app.shell().settings().file(settings_file);
        const auto before = settings.get(settings_key);
        settings.set(settings_key, json::encode(config));
        try {
            settings.save();
        } catch (const Failure&) {
            // Puts the previous value back, so that later reads don't return a limit that the user
            // was told wasn't saved.
            settings.set(settings_key, before);
            throw Failure("保存设置失败，请稍后重试。");
        }
    });
}

}  // namespace

WindowConfig read_config(App& app) {
    try {
        const auto saved = app.shell().settings().file(settings_file).get(settings_key);
        // Earlier versions saved only a number, which applies to all models.
        if (const auto window = saved.unsigned_integer()) return {.global = window};
        return json::decode<WindowConfig>(saved);
    } catch (const Failure&) {
        return {};
    }
}

void add_commands(Commands& commands) {
    commands.in_order("read_context_window_setting", read_setting);
    commands.in_background("save_context_window_setting", save_setting, "config", "menuModels",
                           "cliRequestId");
}

}  // namespace desktop_lib::commands::codex_context_window
