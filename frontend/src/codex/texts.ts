const texts = {
  "dash.openCodex": "打开 Codex",
  "dash.installCodex": "安装 Codex",
  "dash.codexVersion.short": "版本 {version}",

  "dev.install.title": "安装 Codex CLI",
  "dev.install.text": "Codex 是在终端中使用的编程助手。安装程序由 OpenAI 提供，需要几分钟。",
  "dev.install.action": "安装",
  "dev.install.running": "正在下载并安装 Codex CLI…",
  "dev.tool.downloading": "正在下载 {percent}%",
  "dev.install.done": "Codex CLI 已安装",
  "dev.install.log": "安装日志",

  "terminal.launch.title": "打开 Codex",
  "terminal.launch.listFailed": "暂时读不到终端列表",
  "terminal.launch.folder": "工作文件夹",
  "terminal.launch.noFolder": "选择你的项目所在的文件夹，Codex 会在那里工作。",
  "terminal.launch.last": "上次使用",
  "terminal.launch.choose": "选择文件夹",
  "terminal.launch.open": "打开",
  "terminal.launch.failed": "没有打开终端，请重试",
  "terminal.launch.gone": "已不存在",
  "terminal.launch.directoryMissing": "这个文件夹已不存在，请选择其他文件夹",
  "terminal.pick.label": "终端",
  "terminal.pick.empty": "没有找到可用的终端。你可以在任意命令行中运行 codex。",
  "terminal.pick.missing": "上次使用的终端已不存在，请重新选择",
  "terminal.vscode.required": "要在 VS Code 中打开 Codex，需要先安装 Korvel 扩展。",
  "terminal.vscode.install": "安装扩展",
  "terminal.vscode.update": "更新扩展",
  "terminal.vscode.installFailed": "扩展没有安装成功，请重试",
  "terminal.vscode.checkFailed": "暂时无法检查 VS Code 扩展",
  "terminal.vscode.untrusted": "VS Code 还没有信任这个文件夹。请在 VS Code 中选择信任，然后重试。",
  "terminal.vscode.unconfirmed": "VS Code 没有回应，请看看 Codex 是否已在那里打开，再决定是否重试。",

  "restart.title": "重启 ChatGPT？",
  "restart.desc": "服务已开启。重启 ChatGPT 后，它就会使用 Korvel。",
  "restart.descOff": "服务已关闭。重启 ChatGPT 后，它会恢复使用你自己的账号。",
  "restart.descPort": "本地通道换了端口。重启 ChatGPT 后，它才能继续使用 Korvel。",
  "restart.descOpen": "ChatGPT 正在运行。重启后，它会使用最新的设置。",
  "restart.justOpen": "只切换到 ChatGPT",
  "restart.button": "重启 ChatGPT",
  "restart.running": "正在重启…",
  "restart.later": "稍后",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
