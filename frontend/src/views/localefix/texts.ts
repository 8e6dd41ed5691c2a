const texts = {
  "netproxy.title": "界面语言修复",
  "netproxy.about": "让 ChatGPT 桌面端恢复中文界面",
  "netproxy.intro": "ChatGPT 桌面端有时因网络环境显示英文界面。修复后会恢复中文。",
  "netproxy.start": "开始修复",
  "netproxy.needLogin": "请先登录后再修复界面语言。",

  "netproxy.confirm.title": "修复 ChatGPT 的界面语言？",
  "netproxy.confirm.body": "修复期间，ChatGPT 的请求会经由 Korvel 的服务器发送，完成后恢复你原来的系统代理。",
  "netproxy.confirm.cost1": "ChatGPT 会重新启动，请先保存正在进行的内容。",
  "netproxy.confirm.cost2": "大约需要一分钟。",
  "netproxy.confirm.ok": "开始修复",

  "netproxy.stage.checking": "正在检查网络环境…",
  "netproxy.stage.proxy": "正在准备连接…",
  "netproxy.stage.restart": "正在重新启动 ChatGPT…",
  "netproxy.stage.waiting": "正在等待 ChatGPT 加载界面…",
  "netproxy.stage.settling": "界面正在更新…",
  "netproxy.stage.restoring": "正在恢复原来的网络设置…",

  "feature.localeAwaiting": "请查看 ChatGPT 的界面",
  "feature.localeAwaitingBody":
    "如果已经显示中文，关闭此窗口即可；否则可以再试一次。关闭后会恢复原来的系统代理。",

  "netproxy.result.ok": "界面语言已修复",
  "netproxy.result.not_installed": "没有找到 ChatGPT 桌面端，无需修复。",
  "netproxy.result.restart_failed": "ChatGPT 没有重新启动，请手动打开后再试。原来的网络设置已恢复。",
  "netproxy.result.restore_failed": "未能恢复原来的系统代理，请在系统设置中检查网络代理。",
  "netproxy.result.no_traffic": "ChatGPT 没有经由修复线路加载界面，原来的网络设置已恢复。请稍后重试。",
  "netproxy.result.foreign_proxy": "你正在使用自己的代理，界面语言由它的线路决定。",
  "netproxy.result.network_reachable": "当前网络可以直接访问 ChatGPT，通常无需修复。",
  "netproxy.result.proxy_software": "检测到正在运行的代理软件，它可能影响修复。",
  "netproxy.result.virtual_network": "检测到 VPN 或虚拟网卡，它可能影响修复。",
  "netproxy.result.preflight_unknown": "无法完整检查网络环境，修复可能不生效。",
  "netproxy.result.no_permission": "系统不允许更改网络代理，没有进行任何修改。",
  "netproxy.result.busy": "另一项修复正在进行，请稍后重试。",
  "netproxy.result.record_failed": "无法记录原来的网络设置，没有进行任何修改。",
  "netproxy.result.unsupported": "当前系统没有可以更改的网络代理设置。",
  "netproxy.result.unknown": "修复没有完成，请稍后重试。",
  "netproxy.result.runAnyway": "仍然修复",

  "netproxy.found.system_pac": "系统代理脚本",
  "netproxy.found.system_fixed_proxy": "系统代理",
  "netproxy.found.existing_korvel_proxy": "上次修复留下的代理",
  "netproxy.found.proxy_environment": "代理环境变量",
  "netproxy.found.proxy_software": "代理软件",
  "netproxy.found.virtual_network": "虚拟网卡",
  "netproxy.found.network_response": "可以直接访问",
  "netproxy.found.system_proxy_unknown": "读不到系统代理的设置",
  "netproxy.found.software_inventory_unknown": "无法确认是否有代理软件",
  "netproxy.found.network_interface_unknown": "无法确认是否有虚拟网卡",
  "netproxy.found.active_network_unknown": "无法确认当前使用的网络",
  "netproxy.found.target_network_unknown": "无法确认能否直接访问",
  "netproxy.found.unknown": "未能检查的项目",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
