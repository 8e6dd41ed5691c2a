/*
 * Changes the model and the reasoning effort in Codex's configuration, provided that the menu
 * offers them and the configuration still matches what the page showed. The command reads the menu
 * first and then opens an edit, in which `update` compares, checks and sets the values. Blank text
 * counts as no value throughout. The edit's scope is `normalize`, which defines what must stay the
 * same.
 */
#include "commands/codex/catalog/codex_defaults.h"

#include "base/log.h"
#include "bridge/cli_requests.h"
#include "commands/codex/home.h"
#include "commands/codex/tool/program.h"

namespace desktop_lib::commands::codex_defaults {

using zelvo_models::non_blank;

namespace {

constexpr auto model_key = "model";
constexpr auto effort_key = "model_reasoning_effort";

// Throws unless the menu offers the selection. If the default model offers only "low", an effort
// of "high" without a model is refused.
void check_offered(const Request& request) {
    using zelvo_models::CodexModelOption;
    const auto model = non_blank(request.selection.model);
    const auto effort = non_blank(request.selection.effort);
    // Without a model, Codex uses its default model: check the effort against that.
    const auto option = model
                            ? std::ranges::find(request.menu, *model, &CodexModelOption::id)
                            : std::ranges::find(request.menu, true, &CodexModelOption::is_default);
    // A chosen model must be in the menu. If no model is chosen and the menu marks no default,
    // there is nothing to compare the effort with, so it passes.
    if (model && option == request.menu.end()) throw Failure("请选择当前模型菜单中的模型。");
    if (effort && option != request.menu.end() &&
        std::ranges::find(option->efforts, *effort) == option->efforts.end()) {
        throw Failure("该模型不支持所选思考强度，请重新选择。");
    }
}

// Without a value the key is removed rather than set to empty text, which leaves the choice to
// Codex.
void set_or_remove(toml::Item& root, const char* key, const std::optional<std::string>& value) {
    if (value) {
        root.set(key, *value);
    } else {
        root.remove(key);
    }
}

std::vector<zelvo_models::CodexModelOption> read_menu() {
    try {
        return zelvo_models::model_options(codex::resolve_catalog_source_bin(), codex::codex_dir());
    } catch (const Failure&) {
        // Also replaces the Failure that is thrown if no Codex is installed.
        throw Failure("无法读取模型菜单，请刷新后重试。");
    }
}

// Returns Codex's configuration without the model and the effort. Only these two may change in an
// edit, so all that this function returns must still be there afterwards. Throws a Failure if the
// text isn't valid TOML.
std::string normalize(const std::string& config_text) {
    auto config = toml::parse(config_text);
    config.root().remove(model_key);
    config.root().remove(effort_key);
    return config.text();
}

bool set_codex_model_defaults(const Defaults& selection, const Defaults& expected,
                              const std::optional<std::string>& expected_provider,
                              const std::optional<std::string>& cli_request_id) {
    // Reads the menu before the edit begins, so that `update` works on data already at hand.
    const Request request{selection, expected, expected_provider, read_menu()};
    const codex_config::Intent intent = {
        .scope = codex_config::Projected{normalize},
        .who = "desktop-model-defaults",
        .create_home = true,
    };
    return cli_requests::with_request_write(cli_request_id, [&] {
        // The edit's callback returns nothing, so `update`'s result leaves it through this
        // variable.
        bool changed = false;
        try {
            codex_config::edit(intent, [&](codex_config::Session& session) {
                changed = update(session, request);
            });
        } catch (const codex_config::EditError& error) {
            using enum codex_config::Step;
            // The messages of these errors are already written for the user.
            if (error.step == mutate || error.step == locked || error.step == verify) throw;
            // The user gets only a general message, so the log keeps the details.
            log_line("保存 Codex 默认设置失败: {}", error.debug_text());
            throw Failure("无法保存当前工具默认设置，原配置已保留，请稍后重试。");
        }
        return changed;
    });
}

}  // namespace

bool update(codex_config::Session& session, const Request& request) {
    auto& root = session.document.root();
    const auto model = non_blank(root[model_key].string());
    const auto effort = non_blank(root[effort_key].string());
    // This comparison must come before any change, or it would overwrite what someone else has set
    // since the page was loaded. The provider is compared too, although this edit never sets it. A
    // missing key and a blank one count as equal.
    if (model != non_blank(request.expected.model) ||
        effort != non_blank(request.expected.effort) ||
        non_blank(root["model_provider"].string()) != non_blank(request.expected_provider)) {
        throw Failure("本机配置已发生变化，请取消修改并刷新后重试。");
    }
    // Also precedes the first change, so a refused selection leaves the document as it was.
    check_offered(request);

    const Defaults selection = {non_blank(request.selection.model),
                                non_blank(request.selection.effort)};
    // Compares the cleaned values. If the file has no effort and the selection's effort is " ",
    // both are empty, and the edit is marked as unchanged.
    if (model == selection.model && effort == selection.effort) {
        session.mark_unchanged();
        return false;
    }
    set_or_remove(root, model_key, selection.model);
    set_or_remove(root, effort_key, selection.effort);
    return true;
}

void add_commands(Commands& commands) {
    // The names are in the order of the function's parameters.
    commands.in_background("set_codex_model_defaults", set_codex_model_defaults, "selection",
                           "expected", "expectedProvider", "cliRequestId");
}

}  // namespace desktop_lib::commands::codex_defaults
