const texts = {
  "zelvo.signInFirst": "请先登录",
  "zelvo.storeDamaged": "手机任务的本机记录已损坏，已另存为 {file} 并重新开始",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
