const texts = {
  "account.title": "账户",
  "account.failed": "暂时读不到账户信息",
  "account.balance": "余额",
  "account.teamBalance": "团队余额",
  "account.status.active": "套餐生效中",
  "account.status.team": "团队套餐",
  "sub.none.title": "未订阅套餐",
  "account.window5h": "5 小时额度",
  "account.window1w": "每周额度",
  "account.windowLeft": "剩余 {percent}%",
  "account.overflow": "额度用尽后使用余额",
  "account.overflowHint": "关闭后，额度用尽时 Codex 会暂停",
  "account.overflowFailed": "设置没有保存，请重试",
  "account.runway": "按近 7 天的用量，余额大约还能用 {days} 天",
  "account.runwayUrgent": "按近 7 天的用量，余额不够用 1 天了",
  "account.balanceEmpty": "余额已用尽，充值后 Codex 才能继续工作",
  "account.balanceEmptyPlan": "余额已用尽，套餐额度用完后 Codex 会暂停",
  "account.runwayTeam": "按近 7 天的用量，团队余额大约还能用 {days} 天",
  "account.runwayUrgentTeam": "按近 7 天的用量，团队余额不够用 1 天了",
  "account.balanceEmptyTeam": "团队余额已用尽，请联系团队所有者充值",
  "account.recharge": "充值",
  "account.plans": "查看套餐",
  "account.boost": "购买加量包",
  "unit.credit": "算力",

  "request.timeout": "请求中转站超时",
  "request.unreachable": "无法连接中转站",
  "request.notJson": "响应不是合法 JSON {method} {path}",
  "request.signedOut": "会话失效,自动登出({code})",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
