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
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
