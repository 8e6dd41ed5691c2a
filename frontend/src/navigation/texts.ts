const texts = {
  "tile.tutorial": "使用教程",
  "tile.tutorial.about": "在浏览器中查看图文教程",

  "feature.busyTitle": "请稍等",
  "feature.busyBody": "当前页面正在执行操作，完成后再切换。",
  "feature.unsavedTitle": "放弃未保存的更改？",
  "feature.unsavedBody": "离开后，这个页面上的更改不会保留。",
  "feature.keepEditing": "继续编辑",
  "feature.discard": "放弃更改",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
