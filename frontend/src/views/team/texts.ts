const texts = {
  "team.title": "团队",
  "team.failed": "暂时读不到团队",
  "team.gone": "找不到这个团队",
  "team.goneText": "它可能已被删除，或者你已不在其中。",
  "team.introOwner": "管理成员和席位，费用由团队余额支付。",
  "team.introMember": "你是这个团队的成员，费用由团队支付。",
  "team.name": "团队名称",
  "team.rename": "重命名",
  "team.invite": "添加成员",
  "team.inviteAction": "添加",
  "team.members": "成员",
  "team.membersFailed": "暂时读不到成员",
  "team.owner": "所有者",
  "team.you": "你",
  "team.remark": "备注名",
  "team.remove": "移出团队",
  "team.removeTitle": "把 {name} 移出团队？",
  "team.removeText": "对方会立即失去团队的席位和余额使用权。",
  "team.seats": "席位",
  "team.seatsFailed": "暂时读不到席位",
  "team.noSeats": "还没有席位",
  "team.noSeatsText": "购买席位后，可以在这里分配给成员。",
  "team.buySeats": "购买席位",
  "team.buySeatsThere": "切换到这个团队并购买席位",
  "team.plan": "套餐",
  "team.seatUser": "使用者",
  "team.seatFree": "未分配",
  "team.seatUntil": "有效期至",
  "team.seatOver": "已到期",
  "team.seatChange": "调整席位",
  "team.balance": "团队余额 {amount}",
  "team.leave": "退出团队",
  "team.leaveTitle": "退出“{name}”？",
  "team.leaveText": "退出后，你不能再使用团队的席位和余额。",
  "team.delete": "删除团队",
  "team.deleteTitle": "删除“{name}”？",
  "team.deleteText": "所有成员会立即失去访问权限，席位和记录不能恢复。",
  "team.deleteName": "输入团队名称“{name}”以确认",
  "team.forfeit": "放弃剩余的 {amount} 余额",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
