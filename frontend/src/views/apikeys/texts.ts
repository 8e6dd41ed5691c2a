const texts = {
  "apikeys.intro": "用密钥在其他程序中调用模型，费用计入当前工作区。",
  "apikeys.address": "API 地址",
  "apikeys.addressText": "兼容 OpenAI 接口，和密钥一起填入其他程序",
  "apikeys.copyAddress": "复制 API 地址",
  "apikeys.create": "新建密钥",
  "apikeys.failed": "暂时读不到密钥",
  "apikeys.none": "还没有密钥",
  "apikeys.noneText": "新建一个，就能在其他程序中使用 Korvel。",
  "apikeys.name": "名称",
  "apikeys.namePlaceholder": "例如：公司服务器",
  "apikeys.key": "密钥",
  "apikeys.createdAt": "创建时间",
  "apikeys.lastUsedAt": "最近使用",
  "apikeys.neverUsed": "从未使用",
  "apikeys.delete": "删除“{name}”",
  "apikeys.deleteTitle": "删除密钥“{name}”？",
  "apikeys.deleteText": "正在使用它的程序会立即无法调用模型。删除后不能恢复。",
  "apikeys.secretTitle": "请保存好新密钥",
  "apikeys.secretText": "完整的密钥只显示这一次，关闭后无法再次查看。",
  "apikeys.secretKept": "我已保存",
  "tile.apikeys": "API 密钥",
  "tile.apikeys.about": "在其他程序中使用 Korvel",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
