const texts = {
  "login.title": "登录 Korvel",
  "login.subtitle": "用手机号登录，让 Codex 随时可用",
  "login.phone": "手机号",
  "login.phonePlaceholder": "请输入 11 位手机号",
  "login.phoneWrong": "这个手机号不正确，请检查",
  "login.code": "验证码",
  "login.codePlaceholder": "短信验证码",
  "login.sendCode": "获取验证码",
  "login.continue": "登录",
  "login.newNumber": "未注册的手机号会自动创建账号",
  "login.failed": "登录失败:{error}",
  "login.sessionExpired": "登录已过期,请重新登录。",
  "login.registrationCheckFailed": "暂时无法确认该手机号的注册要求，请检查网络后重新输入手机号。",
  "login.inviteTitle": "需要邀请码才能注册",
  "login.inviteSubtitle": "{phone} 还没有注册过。填写邀请码后即可继续。",
  "login.inviteLabel": "邀请码",
  "login.invitePlaceholder": "请输入邀请码",
  "login.inviteSubmit": "继续",
  "login.inviteValidated": "邀请码可用，请继续获取验证码。",
  "login.inviteDismissed": "这个手机号需要邀请码才能注册。",
  "login.inviteOpen": "填写邀请码",
  "login.changePhone": "换个手机号",

  "devices.title": "这个账号最多同时登录 {n} 台电脑",
  "devices.action": "下线选中的电脑并登录",
  "devices.running": "正在下线并登录",
  "devices.text": "请选择一台电脑下线，然后继续在本机登录。被下线的电脑会立即失效，需要重新获取验证码登录。",
  "devices.list": "电脑",
  "devices.online": "在线",
  "devices.offline": "离线",
  "devices.unnamed": "电脑 {id}",
  "devices.onlineSince": "在线 · {time}",
  "devices.lastOnline": "上次在线 {time}",
} as const;

export default texts;

type Own = typeof texts;
declare module "../i18n" {
  interface Texts extends Own {}
}
