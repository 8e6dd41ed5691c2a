const texts = {
  "env.detecting": "正在查找 Codex…",
  "env.ready.headline": "Codex 已就绪",
  "env.ready.sub": "已找到 ChatGPT 桌面应用，登录后它就能使用 Korvel。",
  "env.ready.cliSub": "已找到 Codex CLI，登录后它就能使用 Korvel。",
  "env.start": "开始使用",
  "env.unsupported.headline": "先安装 Codex",
  "env.unsupported.sub": "Codex 是 OpenAI 的编程助手，Korvel 为它提供模型。这里使用终端里的 Codex CLI。",
  "env.error.headline": "没有查到 Codex",
  "env.installNow": "安装 Codex",
  "env.recheck": "重新检查",
  "env.recheckFailed": "检查没有成功，请再试一次。",
  "env.stillNotFound": "还是没有找到 Codex。如果刚刚装好，请确认在终端里能运行 codex。",
  "env.skipToLogin": "跳过，直接登录",
  "env.skipModal.title": "先不安装 Codex？",
  "env.skipModal.text": "没有 Codex 也可以登录和查看账户，之后随时能在右上角安装。",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
