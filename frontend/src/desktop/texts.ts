const texts = {
  "launchAtLogin.failed": "没能更改“登录电脑时启动”：{reason}",
  "browser.failed": "打不开浏览器。网址：{url}",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
