const texts = {
  "codexConfig.title": "Codex 配置",
  "codexConfig.intro": "查看和修改 Codex 启动时读取的配置。密钥不会显示。",
  "codexConfig.failed": "暂时读不到 Codex 的配置",
  "codexConfig.none": "这台电脑上还没有 Codex 的配置文件，Codex 使用默认设置。",
  "codexConfig.unparsed": "Codex 读不懂 config.toml，因此无法启动。{fault}。请在所在文件夹中打开并改正它。",
  "codexConfig.notText":
    "config.toml 不是 UTF-8 编码的文本，Codex 因此无法启动。请在所在文件夹中打开它，并另存为 UTF-8 编码。",
  "codexConfig.unreadable":
    "Codex 打不开 config.toml，因此无法启动。请在所在文件夹中检查：它应当是一个文件，而且允许读取。",
  "settings.codexConfig.copyAll": "复制诊断信息",
  "settings.codexConfig.openFolder": "打开所在文件夹",

  "settings.codexConfig.section.route": "请求去向",
  "codexConfig.route.official": "OpenAI 官方服务",
  "codexConfig.route.officialText": "Codex 使用它自己的账号。",
  "codexConfig.route.local": "Korvel 本地通道",
  "codexConfig.route.serving": "请求经由这台电脑上的 Korvel 发送。",
  "codexConfig.route.not-serving": "配置指向的本地通道没有运行，Codex 暂时无法工作。",
  "codexConfig.route.unknown": "配置指向这台电脑上的一个通道。",
  "codexConfig.route.remote": "直接连接 {name}",
  "codexConfig.route.noAddress": "配置中没有地址",
  "codexConfig.link.serving": "运行中",
  "codexConfig.link.not-serving": "没有运行",
  "codexConfig.link.unknown": "未确认",

  "settings.codexConfig.section.model": "模型",
  "codexConfig.default.model": "默认模型",
  "codexConfig.default.effort": "思考强度",
  "codexConfig.default.byCodex": "由 Codex 决定",
  "codexConfig.default.byModel": "模型默认",
  "codexConfig.default.saved": "默认模型已保存",
  "codexConfig.model.window": "上下文窗口",
  "codexConfig.model.compact": "自动压缩上限",
  "codexConfig.model.billing": "双倍计费线",
  "codexConfig.model.tier": "服务等级",
  "codexConfig.model.provider": "供应商标识",
  "codexConfig.model.wireApi": "接口类型",
  "codexConfig.model.token": "含访问令牌",
  "codexConfig.model.authMode": "认证方式",
  "codexConfig.model.storage": "保存回答",

  "settings.codexConfig.section.scope": "其他内容",
  "codexConfig.scope.mcp": "MCP 服务器",
  "codexConfig.scope.plugins": "插件",
  "codexConfig.scope.skills": "技能",
  "codexConfig.scope.projects": "信任的项目",
  "codexConfig.scope.notify": "通知命令",
  "codexConfig.scope.features": "功能开关",
  "codexConfig.scope.sections": "其他配置段",
  "codexConfig.scope.keys": "其他设置",
  "codexConfig.scope.managed": "由 Korvel 写入",

  "codexConfig.files": "配置文件",
  "codexConfig.mark.expected": "与 Korvel 写入的一致",
  "codexConfig.mark.mismatch": "与 Korvel 写入的不一致",
  "codexConfig.mark.faulty": "Codex 从这一行起读不懂",
  "codexConfig.truncated": "文件较大，这里只显示开头的部分。",
  "codexConfig.editorHint": "“••••”代表隐藏的密钥，保持原样就会保留；输入新的值可以替换它。",
  "codexConfig.saveFile": "保存文件",
  "codexConfig.saved": "配置已保存",

  "settings.codexConfig.reset.action": "恢复官方配置",
  "codexConfig.reset.title": "恢复官方配置",
  "codexConfig.reset.text": "关闭服务，并移除 Korvel 写入的内容。你自己的设置会保留。",
  "codexConfig.reset.nothing": "配置中没有 Korvel 写入的内容。",
  "codexConfig.reset.question": "恢复 Codex 的官方配置？",
  "codexConfig.reset.removes": "将会移除",
  "codexConfig.reset.keeps": "将会保留",
  "codexConfig.reset.busy": "服务正在调整，请稍后重试。",
  "codexConfig.plan.more": "{name}（{more}）",
  "codexConfig.plan.provider": "供应商配置",
  "codexConfig.plan.topKeys": "模型设置",
  "codexConfig.plan.modelCatalog": "模型菜单中加入的模型",
  "codexConfig.plan.authFields": "写入的认证信息",
  "codexConfig.plan.hubMcp": "团队协作工具",
  "codexConfig.plan.service": "Korvel 服务会关闭",
  "codexConfig.plan.otherProviders": "其他供应商",
  "codexConfig.plan.otherSettings": "其他设置",
  "codexConfig.plan.sessions": "会话记录",

  "codexConfig.report": `Korvel Codex 配置诊断
版本: {version}
目录: {folder}
供应商: {provider}
地址: {address}（{link}）
密钥: {key}
状态: {level}（{source}）`,
  "codexConfig.report.none": "无",
  "codexConfig.report.hasKey": "有",
  "codexConfig.report.expected": " 应为 {expected}",
  "codexConfig.report.actual": " 实为 {actual}",
  "codexConfig.report.variable": "环境变量 {key}: {value}",
  "codexConfig.report.truncated": "（已截断）",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
