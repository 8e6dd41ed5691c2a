const texts = {
  "settings.lab.automation.title": "Quenda",
  "settings.lab.automation.about": "让其他 AI 应用把任务交给本机的 Codex",

  "cli.intro": "让这台电脑上的其他 AI 应用把任务交给 Codex，并查看和管理 Korvel。",
  "cli.loadFailed": "无法读取 Quenda 的状态",

  "cli.access": "启用 Quenda",
  "cli.accessBrief": "这台电脑上的程序可以通过 korvel 命令使用 Codex",
  "cli.accessDetails":
    "命令只在 Korvel 运行时有效，换供应商、改设置等操作会留下记录。关闭服务要由你在窗口中确认；付款、注销账号和删除数据无法通过命令完成。",
  "cli.path": "命令的位置",
  "cli.copyPath": "复制路径",
  "cli.example": "在终端中试一试",
  "cli.copyExample": "复制命令",

  "cli.skill": "配套 Skill",
  "cli.skillAbout": "教其他 AI 应用使用 Quenda：它们会把你的任务交给 Codex，再带回结果。",
  "cli.skillInstalled": "已安装",
  "cli.skillOutdated": "有新版本",
  "cli.skillRelayRequired": "Codex 任务还需要开启 Korvel 服务。",
  "cli.skillDisabled": "启用 Quenda 后，Skill 才能使用。",
  "cli.skillConflict": "安装位置已有一个同名的 Skill，不是 Korvel 安装的。移走或改名后，就能安装。",
  "cli.installSkill": "安装 Skill",
  "cli.skillUpdate": "更新 Skill",
  "cli.uninstallSkill": "卸载",
  "cli.skillInstallDone": "Skill 已安装，重新打开 AI 应用后就能使用",
  "cli.skillUpdateDone": "Skill 已更新，重新打开 AI 应用后生效",
  "cli.skillUninstallTitle": "卸载配套 Skill？",
  "cli.skillUninstallText": "其他 AI 应用将不再知道如何使用 Quenda。你可以随时重新安装。",
  "cli.skillUninstallDone": "Skill 已卸载",

  "cli.skillUse": "怎样使用",
  "cli.skillUseStep1": "打开一个能在本机运行命令的 AI 应用，例如豆包。",
  "cli.skillUseStep2": "选择名为 korvel 的 Skill，或者在任务中提到 Korvel。",
  "cli.skillUseStep3": "用平常的话说出任务，结果会回到当前对话。",
  "cli.skillExample": "/korvel 把下载文件夹里的发票按月份整理好",

  "cli.skillCreate": "创建自己的 Skill",
  "cli.skillCreateText":
    "说说这个 Skill 要做什么。Korvel 会写好一段说明，把它粘贴给能在本机运行命令的 AI 应用，由它和你一起完成。",
  "cli.skillCreateWish": "我想要的 Skill",
  "cli.skillCreateExample": "每周一整理上周的会议记录，列出待办事项",
  "cli.skillCopyMaterial": "复制说明",
  "cli.skillMaterialCopied": "说明已复制，现在粘贴给 AI 应用",

  "cli.tasks": "操作记录",
  "cli.tasksNone": "还没有操作",
  "cli.tasksNoneText": "其他程序通过 Quenda 做了什么，会显示在这里。",
  "cli.copyLogs": "复制记录",
  "cli.action.codex": "运行 Codex",
  "cli.action.start": "开启服务",
  "cli.action.stop": "关闭服务",
  "cli.action.provider": "切换供应商",
  "cli.action.setting": "更改设置",
  "cli.action.query": "查看",
  "cli.processCompleted": "正常结束",
  "cli.processFailed": "异常结束",
  "cli.state.pending": "等待处理",
  "cli.state.accepted": "处理中",
  "cli.state.starting": "正在启动",
  "cli.state.running": "运行中",
  "cli.state.exited": "已结束",
  "cli.state.completed": "已完成",
  "cli.state.failed": "未完成",
  "cli.state.unknown": "结果不明",
  "cli.state.cancelled": "已取消",
  "cli.exitCode": "退出码",
  "cli.taskId": "任务",
  "cli.pid": "进程",

  "cli.skillRequest": `请基于 Korvel 的本机 Quenda，帮助我创建一个自己的 Skill。

我的需求：
{wish}

请阅读下方配套 Skill，再补齐任务目标、触发条件、输入、工作目录、交付结果、验收方式及需要我确认的操作。
信息齐全后先展示 Skill 草稿，经我确认后再安装到新目录。请勿覆盖或修改 Korvel 配套 Skill 或其他已有 Skill。创建期间不要执行草稿里的业务任务。

本机接入资料（由 Korvel 提供）：
CLI 路径：{cliPath}
配套 Skill 路径：{skillPath}
配套 Skill 标识：{skill}
需要在支持本机文件读取与命令执行的 AI 应用中使用；普通网页对话不能据此获得本机执行权限。
Korvel 必须保持运行，并启用 Quenda；调用 Codex 时还需中转服务就绪。安装 Skill 不会自动启用这些条件。

需要检查接入时，只执行以下只读命令，并依据真实输出判断：
{status}
{help}
{codexHelp}
不要假定 PATH 已配置。korvel codex 后面的参数原样交给本机 Codex，请按本机帮助核对用法，不要杜撰子命令。

以下是随当前 Korvel 版本提供的配套 Skill 全文；即使尚未安装，也可作为接入参考：
{content}`,
  "cli.skillRequest.noWish": "请先询问我希望这个 Skill 完成什么任务。",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
