/** Which models Codex offers, its configuration, and how much the models take in. */
export const catalog = {
  "catalogInject.autoRefreshed": "Codex 的模型清单已更新",
  "catalogUpdate.title": "Codex 有新模型可用",
  "catalogUpdate.text": "重启 ChatGPT 后，就能在模型菜单中选用：",
} as const;
