const texts = {
  "relays.signInFirst": "请先登录后再配置自定义中转站",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
