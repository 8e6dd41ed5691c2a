/** The frame around all views, and what every view says. */
export const app = {
  "common.cancel": "取消",
  "common.close": "关闭",
  "common.retry": "重试",
  "common.loading": "正在读取…",

  "error.network": "连不上 Korvel 服务，请检查网络后重试",
  "error.server": "服务暂时不可用，请稍后再试",
  "error.unexpected": "出了点问题,请稍后再试",
  "error.boundary.title": "页面出了点问题",
  "error.boundary.desc": "这个问题已经上报。重新加载页面即可继续使用，后台的服务不受影响。",
  "error.boundary.reload": "重新加载",

  "nav.main": "主导航",
  "nav.overview": "概览",

  "theme.label": "外观",
  "theme.light": "浅色",
  "theme.dark": "深色",
  "theme.system": "跟随系统",

  "overview.title": "概览",
  "overview.intro": "Korvel 已在这台电脑上运行。",
  "overview.version": "版本",
  "overview.routes": "线路环境",
  "overview.routes.dev": "开发环境",
  "overview.routes.live": "正式环境",
  "overview.failed": "暂时读不到应用信息",
} as const;
