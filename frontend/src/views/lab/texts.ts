const texts = {
  "nav.lab": "更多功能",

  "lab.intro": "常用的功能会固定在侧边栏，最多 4 个。拖动卡片可以调整顺序。",
  "lab.common": "侧边栏中",
  "lab.other": "其他",
  "lab.pin": "固定到侧边栏",
  "lab.unpin": "从侧边栏移除",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
