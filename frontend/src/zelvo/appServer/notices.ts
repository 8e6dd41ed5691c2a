import { firstText, type Members, membersOf } from "../../json";

export interface Notice {
  type: "notice";
  level: "info" | "warning" | "danger";
  title: string;
  message: string;
  id: string;
}

type Row = [title: string, message: string, level?: Notice["level"]];

/** What happens beside the conversation: a title, and a sentence for where Codex brings no words of its own. */
const rows: Record<string, Row> = {
  "thread/archived": ["会话已归档", "这条 Codex 会话已从最近列表收起。"],
  "thread/unarchived": ["会话已恢复", "这条 Codex 会话回到了最近列表。"],
  "thread/deleted": ["会话已删除", "这条 Codex 会话已从电脑上删除。", "warning"],
  "thread/closed": ["会话已关闭", "Codex 关闭了这条会话。", "warning"],
  "thread/name/updated": ["标题已更新", "Codex 更新了会话标题。"],
  "thread/goal/updated": ["目标已更新", "Codex 更新了会话目标。"],
  "thread/goal/cleared": ["目标已清除", "这条会话不再有目标。"],
  "thread/settings/updated": ["设置已更新", "这条会话的设置有变化。"],
  "turn/started": ["开始执行", "Codex 开始处理这条消息。"],
  "item/reasoning/summaryPartAdded": ["推理摘要", "Codex 补充了推理摘要。"],
  "rawResponseItem/completed": ["响应 item 完成", "Codex 收到了一段完整的响应。"],
  "item/plan/delta": ["计划更新", "Codex 正在更新计划。"],
  "serverRequest/resolved": ["请求已处理", "Codex 收到了确认结果。"],
  "item/autoApprovalReview/started": ["自动安全审查", "Codex 正在审查这一步是否安全。"],
  "item/autoApprovalReview/completed": ["自动安全审查完成", "Codex 完成了这一步的安全审查。"],
  "hook/started": ["Hook 开始", "电脑上配置的 Hook 开始运行。"],
  "hook/completed": ["Hook 完成", "电脑上配置的 Hook 运行结束。"],
  "mcpServer/startupStatus/updated": ["MCP 状态", "一个 MCP 服务的状态有变化。"],
  "mcpServer/oauthLogin/completed": ["MCP 授权完成", "一个 MCP 服务完成了授权。"],
  "skills/changed": ["技能已更新", "电脑上的技能有变化。"],
  "app/list/updated": ["应用列表已更新", "Codex 可用的应用有变化。"],
  "account/updated": ["账户已更新", "Codex 的账户信息有变化。"],
  "account/rateLimits/updated": ["限额已更新", "Codex 的用量限额有变化。"],
  "fs/changed": ["文件已变化", "项目中的文件有变化。"],
  "thread/compacted": ["上下文已压缩", "较早的内容已压缩，会话可以继续。"],
  "thread/realtime/started": ["实时会话已开始", "Codex 开始了实时会话。"],
  "thread/realtime/itemAdded": ["实时会话更新", "实时会话有新内容。"],
  "thread/realtime/outputAudio/delta": ["实时音频", "实时会话正在播放声音。"],
  "thread/realtime/sdp": ["实时连接", "实时会话正在建立连接。"],
  "thread/realtime/closed": ["实时会话已关闭", "实时会话已经结束。"],
  "model/rerouted": ["模型已切换", "Codex 换用了另一个模型。", "warning"],
  "model/verification": ["模型验证", "Codex 正在验证模型。"],
  "model/safetyBuffering/updated": ["安全缓冲", "回答会在安全检查后显示。"],
  "turn/moderationMetadata": ["内容检查", "Codex 检查了这条消息的内容。"],
  warning: ["Codex 警告", "Codex 发出了一条警告。", "warning"],
  guardianWarning: ["安全警告", "Codex 认为这一步可能不安全。", "danger"],
  deprecationNotice: ["兼容性提示", "电脑上的 Codex 设置有一项即将停用。", "warning"],
  configWarning: ["配置提醒", "电脑上的 Codex 配置有一处需要检查。", "warning"],
  "windows/worldWritableWarning": ["Windows 权限提醒", "有些文件夹任何人都能写入。", "warning"],
  "windowsSandbox/setupCompleted": ["Windows sandbox 状态", "Windows sandbox 已完成设置。"],
  "account/login/completed": ["账户登录流程", "Codex 的登录流程已结束。"],
  "externalAgentConfig/import/progress": ["导入配置", "Codex 正在导入其他工具的配置。"],
  "externalAgentConfig/import/completed": ["导入完成", "其他工具的配置已导入 Codex。"],
  "fuzzyFileSearch/sessionUpdated": ["文件搜索", "Codex 正在搜索文件。"],
  "fuzzyFileSearch/sessionCompleted": ["文件搜索完成", "Codex 搜索完了文件。"],
};

const states: Record<string, string> = {
  inProgress: "进行中",
  active: "进行中",
  completed: "完成",
  idle: "完成",
  pending: "等待",
};

export function noticeOf(method: string, params: Members): Notice | null {
  if (method === "thread/status/changed") {
    // An object with a type; older versions send the bare text.
    const status = firstText(membersOf(params.status).type, params.status);
    return notice(method, params, "会话状态", status ? (states[status] ?? status) : "更新");
  }
  const row = rows[method];
  if (!row) return null;
  const [title, sentence, level = "info"] = row;
  const words = method === "model/rerouted" ? newModel(params) : ownWords(params);
  const failed = method === "hook/completed" && /fail|error/i.test(String(statusOf(params)));
  return notice(method, params, title, words ?? sentence, failed ? "warning" : level);
}

export function notice(
  method: string,
  params: Members,
  title: string,
  message: string,
  level: Notice["level"] = "info",
): Notice | null {
  const id = firstText(params.itemId, membersOf(params.run).id) ?? method;
  return message.trim() ? { type: "notice", level, title, message, id } : null;
}

const statusOf = ({ status, run }: Members) => status ?? membersOf(run).status;

const ownWords = (params: Members) =>
  firstText(
    ...[params.threadName, params.name, params.objective, membersOf(params.goal).objective],
    ...[params.path, params.message, params.summary, statusOf(params), params.reason],
  );

function newModel({ fromModel, toModel, reason }: Members) {
  const [from, to, why] = [firstText(fromModel), firstText(toModel), firstText(reason)];
  return from && to && `${from} → ${to}${why ? `（${why}）` : ""}`;
}
