const texts = {
  "zelvo.signInFirst": "请先登录",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
