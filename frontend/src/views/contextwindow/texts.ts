const texts = {
  "ctxwin.intro": "决定 Codex 在一次会话中能记住多少内容。窗口越大，记得越多，每次请求的用量也越多。",
  "ctxwin.loadFailed": "暂时读不到上下文设置",
  "feature.modelsFailed": "暂时读不到模型信息",
  "ctxwin.mode": "设置方式",
  "ctxwin.mode.global": "统一设置",
  "ctxwin.mode.perModel": "按模型设置",
  "ctxwin.mode.globalText": "所有模型使用同一个上限。",
  "ctxwin.mode.perModelText": "每个模型使用自己的上限，留空则使用默认值。",
  "ctxwin.limit": "上限（Token）",
  "ctxwin.limitOf": "{model} 的上限",
  "ctxwin.default": "使用默认值",
  "ctxwin.range": "{min} 到 {max}，留空则使用默认值",
  "feature.windowInvalid": "请输入不超过 {max} 的整数",
  "ctxwin.belowFloor": "不能低于 {min}",
  "ctxwin.models": "各模型的上下文",
  "ctxwin.billing": "一次请求超过 {threshold} Token 时，模型服务会按双倍计费。",
  "ctxwin.perModel.doubled": "可能双倍计费",
  "ctxwin.overThreshold": "{threshold} Token：超过后按双倍计费",
  "ctxwin.noAdjustable": "目前的模型都不能调整上下文窗口。",
  "ctxwin.reset": "恢复默认",
  "ctxwin.savedApplied": "设置已生效，新的 Codex 会话将使用它",
  "ctxwin.savedWhileStopped": "设置已保存，开启服务后生效",
  "ctxwin.savedNotApplied": "设置已保存，但还没有生效：{reason}",
  "ctxwin.saveFailed": "设置没有保存：{reason}",
  "ctxwin.nav.tipGlobal": "上下文上限 {tokens} Token",
  "ctxwin.nav.tipPerModel": "上下文上限最高 {tokens} Token",
  "ctxwin.nav.tipOver": "，超过 {threshold} 的请求按双倍计费",
  "tile.contextwindow": "上下文窗口",
  "tile.contextwindow.about": "调整每个模型能记住的内容长度",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
