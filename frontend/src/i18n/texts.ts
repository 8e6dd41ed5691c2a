const texts = {
  "common.back": "返回",
  "common.cancel": "取消",
  "common.close": "关闭",
  "common.copied": "已复制",
  "common.copy": "复制",
  "common.copyFailed": "无法复制，请手动选取",
  "common.create": "创建",
  "common.delete": "删除",
  "common.edit": "编辑",
  "common.gotIt": "知道了",
  "common.less": "减少",
  "common.loading": "正在读取…",
  "common.more": "增加",
  "common.no": "否",
  "common.notRefreshed": "未能刷新，这里仍是之前的内容：{reason}",
  "common.notYet": "连上后显示",
  "common.open": "打开",
  "common.retry": "重试",
  "common.save": "保存",
  "common.yes": "是",

  "error.network": "连不上 Korvel 服务，请检查网络后重试",
  "error.server": "服务暂时不可用，请稍后再试",
  "error.unexpected": "出了点问题,请稍后再试",
  "error.boundary.title": "页面出了点问题",
  "error.boundary.desc": "这个问题已经上报。重新加载页面即可继续使用，后台的服务不受影响。",
  "error.boundary.reload": "重新加载",
  "common.viewAll": "查看全部",
  "common.next": "下一步",
} as const;

export default texts;

type Own = typeof texts;
declare module "./index" {
  interface Texts extends Own {}
}
