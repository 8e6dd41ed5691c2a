#include "commands/codex/configuration/editor.h"

#include "base/crypto.h"
#include "base/log.h"
#include "base/paths.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/configuration/hidden_config.h"

namespace desktop_lib::commands::codex {

namespace {

std::optional<toml::Document> read_config(const Path& path) {
    try {
        return codex_config::read();
    } catch (const toml::ParseError&) {
        throw Failure("config.toml 语法错误，无法安全显示内容。请通过打开配置目录检查文件");
    } catch (const Failure& failure) {
        log_line("codex_config_editor_read_failed: path={} error={}", paths::text_of(path),
                 failure.message());
        throw Failure("无法读取 config.toml，请检查文件权限后重试");
    }
}

}  // namespace

CodexConfigEditorSnapshot read_codex_config_editor() {
    const auto path = codex_dir() / "config.toml";
    const auto config = read_config(path);
    return {
        .path = paths::text_of(path),
        .exists = config.has_value(),
        .content = config ? HiddenConfig(*config).text() : "",
        .expected_hash = crypto::sha256_hex(config ? config->text() : ""),
    };
}

void save_codex_config_editor(const CodexConfigEditorSave& input) {
    bool is_toml = true;
    try {
        codex_config::edit({.scope = codex_config::ExpectHash{input.expected_hash},
                            .who = "desktop-raw-editor",
                            .create_home = true},
                           [&](codex_config::Session& session) {
                               const HiddenConfig current(session.document);
                               try {
                                   // Put the secrets back before the text is parsed. Their
                                   // placeholders may stand in names, where TOML doesn't allow such
                                   // characters.
                                   session.replace_raw(current.restore(input.content));
                               } catch (const toml::ParseError&) {
                                   is_toml = false;
                                   throw;
                               }
                           });
    } catch (const codex_config::EditError& error) {
        if (!is_toml) {
            log_line("codex_config_editor_input_parse_failed");
            throw Failure("config.toml 语法错误，未保存任何改动，请检查编辑内容");
        }
        if (error.step == codex_config::Step::verify) {
            throw Failure(fmt::format("配置在保存前发生变化，未保存任何改动：{}", error.cause));
        }
        log_line("codex_config_editor_save_failed");
        throw Failure("保存 config.toml 失败，未保存任何改动，请检查权限或稍后重试");
    }
}

}  // namespace desktop_lib::commands::codex
