import { textOf } from "../../problem";

/** What the phone says about a branch that could not be read or changed. */
const problems: Record<string, string> = {
  git_checkout_conflict: "未提交的改动与目标分支冲突，请先在电脑上处理这些改动。原文件已保留。",
  git_root_not_authorized: "请先在电脑端授权完整仓库目录，再切换或创建分支。",
  git_branch_in_use: "此分支正在另一个工作目录中使用，请选择其他分支。",
  git_invalid_branch: "分支名称无效，请修改后重试。",
  git_branch_exists: "同名分支已存在，请从列表切换或使用其他名称。",
  git_branch_missing: "此分支已不存在，请刷新分支列表。",
  git_state_changed: "电脑上的分支或提交已变化，请刷新后重新选择。",
  git_result_unknown: "分支操作可能已完成，请刷新核对电脑上的当前分支。",
  git_unavailable: "电脑上的 Git 当前无法使用，请在电脑上检查安装。",
};

export function gitProblem(error: unknown): [code: string, text: string] {
  const code = textOf(error);
  const text = problems[code];
  return text
    ? [code, text]
    : ["git_operation_failed", "无法完成分支操作，请刷新后重试；若仍失败，请在电脑上检查仓库状态。"];
}
