const texts = {
  "update.check": "检查更新",
  "update.checking": "正在检查更新…",
  "update.uptodate": "已是最新版本",
  "update.found": "有新版本",
  "update.available": "更新到 v{version}",
  "update.current": "当前版本 v{version}",
  "update.install": "更新并重启",
  "update.later": "稍后",
  "update.downloading": "正在下载 {percent}%",
  "update.installing": "正在安装更新…",
  "update.restartWarning": "安装后 Korvel 会自动重启。正在运行的 Codex 任务会短暂中断，请先保存手头的工作。",
  "update.releaseChanged": "刚刚发布了新的版本，请重新确认更新内容。",
  "update.readAgain": "查看新内容",
  "update.installLocationBlocked": "Korvel 所在的位置不允许更新，请先把它移到“应用程序”文件夹。",
  "update.required.title": "需要更新 Korvel",
  "update.required.text": "当前版本 v{version} 已不受支持，更新后即可继续使用。",
  "update.website": "前往官网下载",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
