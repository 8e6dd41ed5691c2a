const texts = {
  "desktopCli.ended": "Desktop 会话已结束，本次操作未执行。",
  "desktopCli.busy": "Desktop 正在处理另一项 CLI 操作，请稍后重试。",
  "desktopCli.interrupted": "本次请求已结束，未继续执行操作。请检查 Desktop 当前状态。",
  "desktopCli.unknownMethod": "不支持该 Desktop 操作。",
  "desktopCli.changed": "Desktop 状态已变化，本次操作未继续，请刷新状态后重试。",
  "desktopCli.serviceChanging": "服务正在调整，请稍后重试。",
  "desktopCli.noPage": "该页面不可用。",
  "desktopCli.pageBusy": "当前页面正在执行操作，请待操作完成后重试。",
  "desktopCli.pageRefused": "页面切换已取消，本次操作未完成。",
  "desktopCli.notStarted": "服务未能开启，请查看 Desktop 中的提示。",
  "desktopCli.requestEnded": "本次请求已结束。",
  "desktopCli.stopEnded": "本次请求已结束，请检查 Desktop 状态后再发起操作。",
  "desktopCli.stopCancelled": "停止服务操作已取消。",
  "desktopCli.notStopped": "停止服务未完成，请查看 Desktop 中的提示。",
  "desktopCli.noProvider": "请选择有效的供应商。",
  "desktopCli.providerGone": "该供应商不存在，请刷新供应商列表。",
  "desktopCli.noConsent": "请先在 Desktop 的「Pivra」中确认使用该供应商。",
  "desktopCli.byModel": "当前按模型选择供应商，请在 Desktop 的「Pivra」中调整使用方式。",
  "desktopCli.noSettings": "请提供有效的设置对象。",
  "desktopCli.unknownSetting": "不支持该设置项。",
  "desktopCli.notSwitched": "供应商未能切换，请查看 Desktop 中的提示。",
  "desktopCli.proxyModes": "网络代理设置必须为 direct 或 system。",
  "desktopCli.notApplied": "设置已保存，但尚未应用，请在 Desktop 中重试开启服务。",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
