const texts = {
  "browser.addressCopied": "打不开浏览器，网址已复制",
  "browser.failed": "打不开浏览器，请稍后再试",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
