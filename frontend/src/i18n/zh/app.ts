/** What every view says, and the texts of small ones. */
export const app = {
  "common.cancel": "取消",
  "common.close": "关闭",
  "common.copied": "已复制",
  "common.copy": "复制",
  "common.create": "创建",
  "common.delete": "删除",
  "common.gotIt": "知道了",
  "common.loading": "正在读取…",
  "common.retry": "重试",
  "common.save": "保存",

  "error.network": "连不上 Korvel 服务，请检查网络后重试",
  "error.server": "服务暂时不可用，请稍后再试",
  "error.unexpected": "出了点问题,请稍后再试",
  "error.boundary.title": "页面出了点问题",
  "error.boundary.desc": "这个问题已经上报。重新加载页面即可继续使用，后台的服务不受影响。",
  "error.boundary.reload": "重新加载",

  "announcements.title": "公告",
  "announcements.failed": "暂时读不到公告",
  "announcements.none": "暂无公告",
  "announcements.noneText": "服务动态和新功能会出现在这里。",

  "settings.section.general": "通用",
  "settings.section.accountActions": "账号操作",
  "settings.theme.title": "外观",
  "settings.theme.system": "跟随系统",
  "settings.theme.light": "浅色",
  "settings.theme.dark": "深色",

  "logout.title": "退出登录？",
  "logout.desc": "退出后中转服务会停止，Codex 会恢复使用你自己的 OpenAI 账号。",
  "logout.confirm": "退出登录",
} as const;
