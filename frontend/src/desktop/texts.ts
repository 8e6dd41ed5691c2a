const texts = {
  "launchAtLogin.failed": "没能更改“登录电脑时启动”：{reason}",
  "browser.failed": "打不开浏览器。网址：{url}",

  "networkProxy.notMeasured": "系统代理切换后线路测速失败",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
