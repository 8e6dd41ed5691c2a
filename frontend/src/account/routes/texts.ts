const texts = {
  "route.failed": "线路请求失败",
  "route.gone": "线路已不在清单中，请更新清单后重试。",
  "route.notCommitted": "线路清单未能提交，本次运行使用内置兜底线路",
  "route.overtaken": "线路清单提交持续被并发切线顶掉",
  "route.notLoaded": "线路尚未初始化",
  "route.changed": "线路状态已更新，请重试此次操作。",
  "route.catalogFailed": "线路清单来源读取失败",
  "route.status": "线路返回 {status}",
  "route.notRelay": "线路返回的不是中转站响应",
  "route.first": "线路一",
  "route.second": "线路二",
  "route.nameRule": "请输入不超过 40 字的线路名称",
  "route.tooMany": "最多可添加 20 条自定义线路",
  "route.addressRule": "请输入完整的 HTTPS 线路地址",
  "route.known": "此线路地址已在清单中",
  "route.customGone": "此自定义线路已不存在。",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
