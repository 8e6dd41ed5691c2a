const texts = {
  "announcements.title": "公告",
  "announcements.failed": "暂时读不到公告",
  "announcements.none": "暂无公告",
  "announcements.noneText": "服务动态和新功能会出现在这里。",
  "threads.earlier": "你以前的 {count} 个对话都还在，只是 Codex 现在不显示它们。接入后就能继续。",
  "threads.show": "去接入",
  "threads.left":
    "还有 {count} 个对话没有回到 Codex 的列表。退出 Codex 后，Korvel 会继续移动它们；在此之前，请不要删除 Korvel。",
  "nav.overview": "概览",

  "today.title": "今日用量",
  "today.failed": "暂时读不到今日用量",
  "today.tokens": "Token",
  "today.requests": "请求",
  "today.cost": "花费",
  "today.none": "今天还没有用量",
  "today.noneText": "Codex 完成第一次对话后，用量会出现在这里。",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
