const texts = {
  "zelvo.signInFirst": "请先登录",
  "zelvo.storeDamaged.title": "手机任务的记录已重新开始",
  "zelvo.storeDamaged.text": "原来的记录已损坏，另存为 {file}。Codex 里的对话不受影响。",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
