const texts = {
  "pet.switch": "桌面宠物 Mibo",
  "pet.label.idle": "Mibo正在陪伴",
  "pet.label.working": "Mibo正在执行任务",
  "pet.label.waiting": "Mibo正在等待输入",
  "pet.label.success": "Mibo已完成任务",
  "pet.label.failure": "Mibo遇到任务失败",

  "pet.tasks": "任务",
  "pet.collapse": "收起任务面板",
  "pet.expand": "展开任务面板",
  "pet.more": "另有 {count} 项任务",
  "pet.less": "收起其余任务",
  "pet.openFailed": "无法打开对应的 Codex 会话，请稍后重试。",
  "pet.otherTasks": "其他任务",
  "pet.state.working": "正在执行",
  "pet.state.waiting": "等待输入",
  "pet.state.success": "已完成",
  "pet.state.failure": "执行失败",
  "pet.untitled.working": "任务正在执行",
  "pet.untitled.waiting": "任务正在等待输入",
  "pet.untitled.success": "任务已完成",
  "pet.untitled.failure": "任务执行失败",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
