const texts = {
  "zelvo.git.git_checkout_conflict": "未提交的改动与目标分支冲突，请先在电脑上处理这些改动。原文件已保留。",
  "zelvo.git.git_root_not_authorized": "请先在电脑端授权完整仓库目录，再切换或创建分支。",
  "zelvo.git.git_branch_in_use": "此分支正在另一个工作目录中使用，请选择其他分支。",
  "zelvo.git.git_invalid_branch": "分支名称无效，请修改后重试。",
  "zelvo.git.git_branch_exists": "同名分支已存在，请从列表切换或使用其他名称。",
  "zelvo.git.git_branch_missing": "此分支已不存在，请刷新分支列表。",
  "zelvo.git.git_state_changed": "电脑上的分支或提交已变化，请刷新后重新选择。",
  "zelvo.git.git_result_unknown": "分支操作可能已完成，请刷新核对电脑上的当前分支。",
  "zelvo.git.git_unavailable": "电脑上的 Git 当前无法使用，请在电脑上检查安装。",
  "zelvo.git.git_operation_failed": "无法完成分支操作，请刷新后重试；若仍失败，请在电脑上检查仓库状态。",

  "zelvo.phoneTurn.text": "任务已经交给 Codex。",
  "zelvo.codexRestarted.text": "电脑上的 Codex 已按手机的要求重新连接。",
  "zelvo.approval.notWhole": "…\n（内容太长，手机上看不全，只能拒绝。）",

  "zelvo.message.envelope": "消息 envelope 缺少合法的 v、id 或 type",
  "zelvo.message.major": "不支持协议 major {major}",
  "zelvo.message.ids": "requestId 或 replyTo 非法",
  "zelvo.message.type": "未知消息类型 {name}",
  "zelvo.message.body": "{name} body 非法",

  "zelvo.refusal.thread": "这条会话当前无法访问。",
  "zelvo.refusal.project": "所选项目当前无法访问，请在电脑端重新选择。",
  "zelvo.refusal.approvalDone": "这项请求已经处理过，或者已经过期。",
  "zelvo.refusal.approvalExpired": "这项请求已经过期。",
  "zelvo.refusal.noApp": "无法从手机重启电脑上的 Codex。请在电脑上关闭这条会话，然后重试。",
  "zelvo.refusal.promptTooLong": "这条消息太长，请分成几条发送。",
  "zelvo.refusal.protocol": "手机与电脑的 Zelvo 协议不兼容，请更新两端客户端。",
  "zelvo.refusal.hello": "连接尚未完成 Zelvo 握手。",
  "zelvo.refusal.message": "收到的 Zelvo 消息无效，请更新手机与电脑客户端。",
  "zelvo.refusal.unsupported": "当前电脑版本尚不支持此操作。",
  "zelvo.refusal.device": "无法确认这台手机的身份，请在电脑端重新绑定。",
  "zelvo.refusal.picture": "这张图片已经失效，请重新发送。",
  "zelvo.refusal.finished": "这项任务已经结束，无法再取消。",
  "zelvo.refusal.approvalNotShown": "这项操作的内容太长，手机上看不全，因此只能拒绝。",
  "zelvo.refusal.pictureNotStored": "这张图片没能收下，请重新发送。",
  "zelvo.refusal.fileGone": "这个文件已经不可用。",
  "zelvo.refusal.file": "这个文件当前无法访问。",
  "zelvo.refusal.failed": "电脑端暂时无法完成此操作，请稍后重试。",

  "zelvo.phoneTurn": "手机派来一条任务",
  "zelvo.otherThread": "电脑上的其他会话",
  "zelvo.codexRestarted": "手机重启了 Codex 连接",
  "zelvo.requestFailed": "处理手机请求「{type}」失败：{error}",
  "zelvo.untitled": "未命名会话",
  "zelvo.approval": "当前工具请求确认操作",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
