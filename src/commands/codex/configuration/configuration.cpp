#include "commands/codex/configuration/configuration.h"

#include "commands/codex/configuration/config_snapshot.h"
#include "commands/codex/configuration/editor.h"

namespace desktop_lib::commands::codex {

void add_commands(Commands& commands) {
    commands.in_background("read_codex_config_snapshot", read_codex_config_snapshot);
    commands.set_unexpected_error_text("read_codex_config_snapshot", "读取本机配置任务失败: {}");
    commands.in_background("read_codex_config_editor", read_codex_config_editor);
    commands.set_unexpected_error_text("read_codex_config_editor", "读取配置编辑器任务失败：{}");
    commands.in_background("save_codex_config_editor", save_codex_config_editor, "input");
    commands.set_unexpected_error_text("save_codex_config_editor", "保存配置任务失败：{}");
}

}  // namespace desktop_lib::commands::codex
