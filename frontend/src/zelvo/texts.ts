const texts = {
  "zelvo.signInFirst": "请先登录",
  "zelvo.storeDamaged.title": "手机任务的部分记录已损坏",
  "zelvo.storeDamaged.text": "能读取的记录都已保留，损坏的文件另存为 {file}。Codex 里的对话不受影响。",

  "zelvo.session.closed": "手机已断开连接",
  "zelvo.session.read_error": "与手机的连接中断",
  "zelvo.session.write_error": "向手机发送消息失败",
  "zelvo.session.malformed": "手机发来的消息无法识别，连接已结束",
  "zelvo.session.handshake_failed": "手机没有完成连接",

  "zelvo.link.established": "直连已建立",
  "zelvo.link.upgraded": "连接已切换为直连",
  "zelvo.link.settled": "连接仍经公共中继",
  "zelvo.link.failed": "连接没有建立",

  "zelvo.scheduleFailed": "调度自愈失败：{error}",
  "zelvo.noProjects": "尚未登记 Zelvo 授权项目名单，无法接管本机会话",
  "zelvo.wrongThread": "通知 operation 与 thread 不一致",
  "zelvo.scratch": "其他会话",
  "zelvo.tooFewRunners": "maxConcurrentRunners 必须是大于 1 的整数",

  "zelvo.grants.expired": "授权名单已超过有效期且无法更新，当前拒绝所有手机连接。请检查网络后重试。",
  "zelvo.grants.notRenewed": "授权名单更新失败，将继续使用上一次的名单并稍后重试。",
  "zelvo.grants.renewed": "已重新同步授权名单（{n} 台），请让手机再次连接。",

  "zelvo.phone.ready": "手机已就绪（{peer}）",
  "zelvo.phone.connectedAs": "手机已连接到这台电脑 {name}",
  "zelvo.phone.connected": "手机已连接",
  "zelvo.phone.connectedText": "它现在可以向这台电脑派发任务。",
  "zelvo.phone.refusedNoGrants": "已拒绝连接 {name}：授权名单尚未同步。",
  "zelvo.phone.refused": "已拒绝未授权手机 {name}。",
  "zelvo.phone.failed": "设备连接失败，请检查网络后重试。",
  "zelvo.phone.latency": "延迟 {ms} ms",

  "zelvo.outcome.owner_unknown": "无法安全确认此会话的写入状态。请在电脑端运行 Zelvo 诊断后再继续。",
  "zelvo.outcome.owner_busy": "此会话已有一项 Zelvo 任务正在执行，请等待其结束。",
  "zelvo.outcome.local_writer_needs_choice":
    "电脑上的 Codex 正开着这条会话。可以另开一条继续，或在电脑上关闭它后重试。",
  "zelvo.outcome.local_writer_still_active":
    "电脑上的任务程序正在执行这条会话。等它结束后，在手机上重试这条消息。",
  "zelvo.outcome.codex_stalled":
    "电脑上的任务程序长时间没有响应，这一轮已经中止。它可能已经改动过文件，请在电脑端确认后再继续。",
  "zelvo.outcome.artifact_persistence_failed":
    "任务程序已完成处理，但生成文件未能完整保存。请在电脑端检查结果。",
  "zelvo.outcome.effect_result_unknown":
    "任务程序执行状态无法确认。为避免重复修改，Zelvo 不会自动重试，请先在电脑端检查结果。",
  "zelvo.outcome.runner_start_failed": "无法启动任务程序，请在电脑端检查后重试。",

  "zelvo.ready.openFirst":
    "已检测到 ChatGPT，但本机任务程序尚未准备就绪。请先打开一次 ChatGPT 并等待初始化完成。",
  "zelvo.ready.noCodex": "未检测到可用的任务程序。Zelvo 需要本机装有 Codex CLI。",
  "zelvo.ready.serviceNeeded": "需要先开启服务，这台电脑才能接收手机任务。",
  "zelvo.ready.notApplied": "本机配置未生效，请重新开启一次服务。",
  "zelvo.ready.unknown": "无法检测本机任务程序，请稍后重试。",

  "zelvo.task.started": "本机任务已开始执行，当前并行 {n} 项。",
  "zelvo.task.ended": "一项任务已结束，当前仍有 {n} 项正在执行。",
  "zelvo.task.allEnded": "当前任务已全部执行结束。",

  "zelvo.standby.notRestored": "暂时无法恢复接收手机任务，请在 Zelvo 页面重试。",
  "zelvo.standby.starting": "Zelvo 正在进入待命状态。",
  "zelvo.standby.started": "待命已开启。电脑不会自动睡眠，锁屏或关闭显示器不影响任务执行。",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
