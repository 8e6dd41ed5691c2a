const texts = {
  "nav.zelvo": "Zelvo",
  "remote.intro": "在手机上继续电脑里的任务。",
  "remote.switch": "接收手机任务",

  "remote.reach.connected": "{n} 台手机已连接",
  "remote.reach.connectedText": "手机发来的任务会在这台电脑上执行。",
  "remote.reach.ready": "手机可以连接这台电脑",
  "remote.reach.readyText": "已进入待命状态。电脑不会自动休眠，屏幕可正常关闭或锁定。",
  "remote.reach.off": "手机现在连不上这台电脑",
  "remote.reach.offText": "打开右边的开关，这台电脑就会接收手机任务。",
  "remote.reach.service": "手机现在连不上这台电脑",
  "remote.reach.serviceText": "手机任务由 Korvel 服务处理，需要先开启服务。",
  "remote.reach.serviceAction": "开启服务",
  "remote.reach.notReady": "这台电脑还不能执行手机任务",
  "remote.reach.failed": "没能开始接收手机任务",
  "remote.reach.starting": "正在准备接收手机任务…",
  "remote.reach.checking": "正在检测环境…",
  "remote.reach.noPhone": "还差一步：绑定手机",
  "remote.reach.noPhoneText": "这台电脑已经待命，绑定后手机就能连上它。",
  "remote.reach.noProject": "手机还不能派发任务",
  "remote.reach.noProjectText": "请在下面选择手机可以访问的项目，或允许“其他会话”。",
  "remote.reach.expired": "手机会被拒绝连接",
  "remote.reach.expiredText": "授权名单已失效，联网后会自动更新。",
  "remote.reach.refresh": "立即更新",

  "remote.state": "接收状态",
  "remote.tasks": "当前任务",
  "remote.tasks.some": "{n} 个执行中",
  "remote.tasks.none": "暂无任务",
  "remote.state.checking": "检测环境中",
  "remote.state.notReady": "环境未就绪",
  "remote.state.starting": "启动中",
  "remote.state.busy": "正在执行任务",
  "remote.state.waiting": "待命中",
  "remote.state.error": "需要重试",
  "remote.state.stopped": "已停止",
  "remote.state.serviceStarting": "正在开启服务",
  "remote.state.serviceOff": "等待开启服务",

  "remote.on.title": "开启手机任务执行器？",
  "remote.on.text":
    "开启后，已授权的手机可以向这台电脑派发任务；任务会在本机调用任务程序，并可能读取或修改您勾选的项目文件。请只在信任当前账号、手机和项目范围时开启。电脑不会自动休眠，但屏幕可正常关闭或锁定。",
  "remote.on.yes": "确认开启",
  "remote.off.title": "关闭手机任务执行器？",
  "remote.off.text": "关闭后，手机将不能再向这台电脑派发新任务。之后需要重新开启，才会继续接收手机任务。",
  "remote.off.tasks":
    "关闭后，手机将不能再向这台电脑派发新任务。当前有 {n} 个任务执行中，关闭会取消这些任务。",
  "remote.off.yes": "确认关闭",

  "remote.service.title": "开启服务后才能接收手机任务",
  "remote.service.text":
    "手机发来的任务会交给这台电脑上的任务程序执行。这台电脑的服务尚未开启，所以暂时无法接收任务。",
  "remote.service.yes": "开启并接收任务",
  "remote.service.failed": "服务开启失败，请根据左侧提示处理后再试。",
  "remote.later": "稍后再说",

  "remote.check": "重新检测",
  "remote.check.tip": "重新检测环境",
  "remote.openApp": "打开 ChatGPT",
  "remote.openApp.done": "已尝试打开 ChatGPT。等它完成初始化后，回到这里点「重新检测」。",
  "remote.install": "一键安装",
  "remote.reinstall": "重新安装 Codex CLI",
  "remote.install.failed": "Codex CLI 安装未成功，可能是网络受限。请稍后重试；如果一直失败，请联系客服。",
  "remote.install.stillBroken": "{reason}若仍无法使用，请联系客服协助处理。",
  "remote.ready.notWorking": "检测到的任务程序无法正常启动",
  "remote.ready.notWorkingText": "点击下方按钮安装 Codex CLI，安装后会自动重新检测。",
  "remote.ready.openFirst": "请先打开一次 ChatGPT",
  "remote.ready.installFirst": "需要先安装 Codex CLI",
  "remote.ready.notApplied": "Codex 的配置没有生效",
  "remote.ready.found": "检测到的任务程序：{path}",
  "remote.installAndStart": "一键安装并接收任务",
  "remote.reinstallAndStart": "重新安装 Codex CLI 并接收任务",
  "remote.renew": "重新开启服务",
  "remote.renewAndStart": "重新开启服务并接收任务",

  "remote.phone": "绑定的手机",
  "remote.phone.none": "尚未绑定手机",
  "remote.phone.failed": "读不到绑定的手机",
  "remote.phone.noneText": "绑定一部手机后，就能用它控制这台电脑",
  "remote.phone.bind": "绑定手机",
  "remote.phone.last": "最近 {at}",
  "remote.phone.never": "尚未连接",
  "remote.phone.note":
    "一台电脑只能绑定一部手机。要换一部，请先解除绑定，再用新手机扫码；一部手机可以绑定多台电脑，其余电脑各自出示二维码扫一次即可。",
  "remote.phone.unbind": "解除绑定",
  "remote.phone.unbindTitle": "解除绑定这台手机？",
  "remote.phone.unbindText":
    "解除后，{name} 将不能再向这台电脑派发任务；如果之后还要使用，需要在这里重新出示二维码、由手机扫码绑定。此操作不会退出账号，也不会删除历史任务。",
  "remote.phone.unbindYes": "确认解除绑定",
  "remote.phone.gone": "这台手机授权已不存在或已解除。",

  "remote.bind.title": "用 Korvel 手机客户端扫码绑定",
  "remote.bind.code": "绑定手机的二维码",
  "remote.bind.left": "等待手机扫码确认 · {time} 后失效",
  "remote.bind.making": "正在生成二维码",
  "remote.bind.expired": "二维码已失效",
  "remote.bind.again": "重新生成",
  "remote.bind.done": "已绑定手机 {name}",

  "remote.projects": "手机可访问的项目",
  "remote.projects.count": "{n} 个已允许",
  "remote.projects.refresh": "刷新本机项目",
  "remote.projects.scratch": "其他会话",
  "remote.projects.scratchText": "不属于任何项目的会话，在单独的文件夹里进行",
  "remote.projects.scratchSwitch": "允许手机开其他会话",
  "remote.projects.local": "从本机项目中选择",
  "remote.projects.none": "还没有发现本机项目。可以先在项目文件夹里打开一次 Codex，或选择其他文件夹。",
  "remote.projects.failed": "读不到本机项目",
  "remote.projects.allow": "允许手机访问 {name}",
  "remote.projects.note": "没有允许任何项目，也没有允许“其他会话”时，手机不能派发任务。",
  "remote.projects.others": "其他已授权文件夹",
  "remote.projects.remove": "移除",
  "remote.projects.choose": "选择其他文件夹",
  "remote.projects.chooseTitle": "选择允许手机访问的项目文件夹",

  "remote.diagnostics": "连接诊断",
  "remote.diagnostics.paths": "手机直接连到这台电脑时，通常显示 1 条路径。",
  "remote.log": "连接日志",
  "remote.log.note": "日志只记录连接与运行状态，不包含任务内容、项目路径或文件名。",
  "remote.log.none": "暂无记录",
  "remote.log.noneText": "手机连接、派发任务时，这里会记下经过。",
  "remote.log.copy": "复制日志",
  "remote.log.collecting": "正在整理",
  "remote.log.copyFailed": "日志暂时无法复制，请稍后重试。",

  "remote.path.direct": "直连",
  "remote.path.relay": "经公共中继",
  "remote.path.unknown": "尚未确定",
  "remote.link.notStarted": "直连尚未启动",
  "remote.link.serviceOff": "服务未开启",
  "remote.link.waiting": "待命中，此刻没有手机连着这台电脑",
  "remote.link.relayed": "（{n} 台经公共中继）",

  "remote.session.phone": "手机",
  "remote.session.justNow": "刚刚连接",
  "remote.session.minutes": "已连接 {minutes} 分钟",
  "remote.session.hours": "已连接 {hours} 小时 {minutes} 分钟",
  "remote.session.protocol": "协议 {protocol}",
  "remote.session.versions": "手机端 {versions}",
  "remote.session.noVersion": "版本未知",
  "remote.session.traffic": "收 {received} / 发 {sent} · 丢包 {lost} · 路径 {paths} 条",

  "remote.facts.state": "运行状态",
  "remote.facts.service": "本机服务",
  "remote.facts.service.on": "已开启",
  "remote.facts.service.changing": "已开启（正在启动）",
  "remote.facts.service.off": "未开启",
  "remote.facts.codex": "本机运行环境",
  "remote.facts.ready": "就绪",
  "remote.facts.notReady": "未就绪",
  "remote.facts.unchecked": "未检测",
  "remote.facts.tasks": "执行中任务",
  "remote.facts.name": "设备名",
  "remote.facts.name.none": "未命名",
  "remote.facts.phoneId": "设备标识",
  "remote.facts.last": "最近连接",
  "remote.facts.bound": "绑定状态",
  "remote.facts.direct": "本机直连",
  "remote.facts.link": "直连服务",
  "remote.facts.link.off": "未启动",
  "remote.facts.link.unknown": "暂时读不到本机直连状态",
  "remote.facts.id": "本机标识",
  "remote.facts.grants": "授权名单",
  "remote.facts.grants.expired": "{n} 台 · 已失效，手机会被拒绝",
  "remote.facts.grants.none": "0 台 · 尚未同步到任何手机",
  "remote.facts.grants.usable": "{n} 台 · 可用",
  "remote.facts.grants.left": " · {hours} 小时后失效",
  "remote.facts.works": "通",
  "remote.facts.worksNot": "不通",
  "remote.facts.nat": "NAT 类型",
  "remote.facts.nat.unknown": "未探测到",
  "remote.facts.nat.symmetric": "对称型（难以建立直连）",
  "remote.facts.nat.other": "非对称型（可建立直连）",
  "remote.facts.v6": "公网 IPv6",
  "remote.facts.yes": "有",
  "remote.facts.no": "无",
  "remote.facts.relay": "公共中继",
  "remote.facts.relay.none": "未选定",

  "remote.log.connect": "连接",
  "remote.log.disconnect": "断开",
  "remote.log.task": "任务",
  "remote.log.progress": "进度",
  "remote.log.done": "完成",
  "remote.log.approve": "授权",
  "remote.log.deny": "拒绝",
  "remote.log.error": "错误",
  "remote.log.info": "信息",

  "remote.report": `Zelvo 连接日志
==============================================
生成时间: {time}
应用版本: {version}
当前状态: {headline}

{sections}

[当前连接 {sessionCount}]
{sessions}

[本机数据]
{store}

[连接日志 {entryCount} 条]
{entries}`,
  "remote.report.session": `{index}) {name}（{peer}）
   路径: {path} · 延迟 {latency} · {age}
   手机端: {versions}
   流量: {traffic}`,
  "remote.report.noSession": "此刻没有手机连着这台电脑",
  "remote.report.store": `库版本: {version} · 完整性: {integrity}
占用: 主库 {database} · WAL {wal}
会话数: {threads} · 待确认: {approvals} · 被挡住的队列: {blocked}
任务状态: {operations}
会话归属: {ownership}
推送状态: {notifications}`,
  "remote.report.noStore": "未读到",
  "remote.report.address": "\n\n[本机拨号地址]\n{address}",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
