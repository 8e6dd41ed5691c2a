#include "commands/codex/configuration/codex.h"

#include "commands/codex/configuration/config_snapshot.h"
#include "commands/codex/configuration/editor.h"
#include "commands/codex/configuration/relay.h"
#include "commands/codex/korvel_threads.h"
#include "commands/codex/project_folders.h"

namespace desktop_lib::commands::codex {

void on_start(App& app) {
    app.background().start(codex_migrate::follow_codex());
    app.background().start_blocking([&app] {
        finish_clearing();
        retire_stale_top_keys_on_startup(app);
    });
}

void add_commands(Commands& commands) {
    commands.in_background("apply_relay_config", apply_relay_config, "config");
    commands.lost_job_text("apply_relay_config", "配置写入任务失败: {}");
    commands.in_background("clear_relay_config", clear_relay_config, "providerId");
    commands.lost_job_text("clear_relay_config", "清理任务失败: {}");
    commands.in_background("read_relay_status", read_status);
    commands.lost_job_text("read_relay_status", "读取当前工具状态任务失败: {}");

    commands.in_background("read_codex_config_snapshot", read_codex_config_snapshot);
    commands.lost_job_text("read_codex_config_snapshot", "读取本机配置任务失败: {}");
    commands.in_background("read_codex_config_editor", read_codex_config_editor);
    commands.lost_job_text("read_codex_config_editor", "读取配置编辑器任务失败：{}");
    commands.in_background("save_codex_config_editor", save_codex_config_editor, "input");
    commands.lost_job_text("save_codex_config_editor", "保存配置任务失败：{}");
    commands.in_background("list_codex_projects", project_folders);
    commands.lost_job_text("list_codex_projects", "读取当前工具项目失败: {}");
}

}  // namespace desktop_lib::commands::codex
