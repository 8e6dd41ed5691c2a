const texts = {
  "remoteBadge.starting": "正在准备接收手机任务",
  "remoteBadge.connected": "{n} 台手机已连接",
  "remoteBadge.running": "正在等待手机连接",
  "support.text": "使用中遇到问题，或对账单有疑问，都可以联系我们。",
  "support.code": "微信扫码联系客服",
  "support.website": "打开帮助中心",

  "redeem.code": "兑换码",
  "redeem.placeholder": "请输入兑换码",
  "redeem.look": "查看内容",
  "redeem.confirm": "立即兑换",
  "redeem.done": "已兑换：{title}",

  "fallback.active": "ChatGPT 服务暂不可用 · 当前由应急通道 {model} 接管,免费,不消耗算力余额",
  "fallback.stop": "停用",
  "fallback.offer": "ChatGPT 服务暂不可用 · 可启用免费应急通道继续工作",
  "fallback.start": "启用",
  "fallback.title": "ChatGPT 服务暂时不可用",
  "fallback.reason": "ChatGPT 服务当前暂时不可用,当前工具无法正常响应。",
  "fallback.channel": "在恢复之前,您可以启用应急通道继续工作。该通道由{model} 提供,",
  "fallback.free": "费用由我们承担,不消耗您的算力余额",
  "fallback.differences": "请您知悉,应急通道与当前工具存在以下差异",
  "fallback.weaker": "模型能力不同,复杂任务的表现可能下降;",
  "fallback.textOnly": "暂不支持图片识别与图片生成,也不支持文件输入,这些内容会被忽略;",
  "fallback.back": "服务恢复后将自动切回,无需您手动操作。",
  "fallback.refuse": "暂不使用",
  "fallback.accept": "启用应急通道",

  "logout.title": "退出登录？",
  "logout.desc": "退出后中转服务会停止，Codex 会恢复使用你自己的 OpenAI 账号。",
  "logout.confirm": "退出登录",
  "nav.main": "主导航",

  "menu.account": "账号",
  "menu.settings": "设置",
  "menu.support": "联系客服",
  "menu.redeem": "兑换码",
  "menu.about": "关于 Korvel",
  "workspace.switch": "切换工作区",
  "workspace.personal": "个人",

  "about.version": "版本 {version}",
  "about.text": "和 AI 编程工具一起工作的桌面伙伴。",
  "about.website": "访问官网",

  "installLoc.title": "把 Korvel 移到“应用程序”",
  "installLoc.reason.dmg": "Korvel 正从磁盘映像中运行。移到“应用程序”文件夹后，才能自动更新和开机启动。",
  "installLoc.reason.translocated":
    "系统把 Korvel 放在了临时位置。移到“应用程序”文件夹后，才能自动更新和开机启动。",
  "installLoc.reason.readonly": "Korvel 所在的文件夹不可写入。移到“应用程序”文件夹后，才能自动更新。",
  "installLoc.move": "移动并重新打开",
  "installLoc.later": "稍后再说",

  "dash.offlineBanner": "暂时连不上 Korvel 服务。Codex 可能无法工作，这里的数据也不是最新的。",
  "outage.signIn": "暂时连不上 Korvel 服务，因此无法登录。",
  "outage.connectionUnknown": "读不到连接方式的设置，因此无法联网。请重新选择：",

  "route.onBackup": "已切换到备用接入点",
  "route.onPrimary": "已切回主接入点",
  "notify.clickFailed": "[notify] 通知导航失败",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
