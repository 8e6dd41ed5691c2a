const texts = {
  "gate.cancelled": "服务操作已取消",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
