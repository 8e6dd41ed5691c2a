const texts = {
  "workbuddy.title": "适配 WorkBuddy",
  "workbuddy.about": "让 WorkBuddy 使用你的模型",
  "workbuddy.intro": "选择供应商，它们的模型就会出现在 WorkBuddy 的模型菜单中。",
  "workbuddy.loadFailed": "无法读取 WorkBuddy 的接入状态",

  "workbuddy.serving": "WorkBuddy 可以使用 {count} 个模型",
  "workbuddy.stopped": "已接入 {count} 个模型，但本机接入服务没有运行",
  "workbuddy.unreachable": "WorkBuddy 现在无法使用你的模型",
  "workbuddy.none": "还没有接入模型",
  "workbuddy.version": "WorkBuddy {version}",
  "workbuddy.installed": "已安装 WorkBuddy",
  "workbuddy.notInstalled": "没有找到 WorkBuddy。安装并运行一次后，再重新检测。",
  "workbuddy.folder": "配置目录",
  "workbuddy.detect": "重新检测",
  "workbuddy.chooseDirectory": "选择 WorkBuddy 配置目录",
  "workbuddy.otherDirectory": "选择其他目录",
  "workbuddy.changeDirectory": "更换",
  "workbuddy.redetected": "已重新检测，尚未应用的供应商选择已保留，请核对后再次应用。",

  "workbuddy.foreignOwner":
    "此目录的接入由其他账号或另一份 Korvel 管理。请先由原管理方移除接入，或更换配置目录。",
  "workbuddy.conflict":
    "有 {count} 个接入条目在 WorkBuddy 中被修改过。请先移除接入；这些条目会保留，在 WorkBuddy 中删除它们后就能重新应用。",
  "workbuddy.pending": "配置已写入，但尚未完全确认。请重新检测，必要时再次应用。",
  "workbuddy.needsUpdate": "接入条目的名称需要更新，请再次应用。",

  "workbuddy.providers": "供应商",
  "workbuddy.servicesFailed": "无法读取 Pivra 中的供应商：{reason}",
  "workbuddy.more": "等 {count} 个模型",
  "workbuddy.oauthPending": "用账号登录的供应商暂时不能接入 WorkBuddy",
  "workbuddy.keyRequired": "请先在 Pivra 中保存 API Key",
  "workbuddy.catalogUnavailable": "暂时无法读取模型列表，请重新检测",
  "workbuddy.configureModels": "请先在 Pivra 中添加模型",
  "workbuddy.missing": "{count} 个已接入的供应商已从 Pivra 中删除",
  "workbuddy.exclude": "不再接入",
  "workbuddy.tooMany": "最多接入 100 个模型，现在选择了 {count} 个。",

  "workbuddy.apply": "应用到 WorkBuddy",
  "workbuddy.applied": "配置已写入，请在 WorkBuddy 的模型菜单中选择接入模型，并完成一次实际任务。",
  "workbuddy.consentTitle": "将供应商接入 WorkBuddy",
  "workbuddy.consentBody":
    "WorkBuddy 的请求和内容会从这台电脑直接发往 {name}（{address}），不经过 Korvel 的服务器。",
  "workbuddy.consentAccept": "接入",

  "workbuddy.remove": "移除接入",
  "workbuddy.removeTitle": "从 WorkBuddy 移除接入？",
  "workbuddy.removeFacts": "将从 WorkBuddy 的模型菜单中移除 {count} 个接入条目。",
  "workbuddy.removePreserve": "你在 WorkBuddy 中自己添加或修改过的条目会保留。",
  "workbuddy.removeConfirm": "移除接入",
  "workbuddy.removed": "已移除接入",
  "workbuddy.removedWithChanges": "已移除接入，保留了 {count} 个你修改过的条目",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
