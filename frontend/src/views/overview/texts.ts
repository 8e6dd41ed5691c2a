const texts = {
  "announcements.title": "公告",
  "announcements.failed": "暂时读不到公告",
  "announcements.none": "暂无公告",
  "announcements.noneText": "服务动态和新功能会出现在这里。",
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
