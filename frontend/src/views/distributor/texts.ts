const texts = {
  "distributor.intro": "生成兑换码，查看下级用户和收益。",
  "distributor.create": "生成兑换码",
  "distributor.failed": "暂时读不到数据",
  "distributor.none": "暂无记录",
  "distributor.unsettled": "待结算",
  "distributor.settled": "已结算",
  "distributor.downlines": "下级用户",
  "distributor.codes": "兑换码",
  "distributor.code": "兑换码",
  "distributor.worth": "内容",
  "distributor.createdAt": "生成时间",
  "distributor.used": "已使用",
  "distributor.joinedAt": "加入时间",
  "distributor.earned": "带来收益",
  "distributor.settlements": "结算记录",
  "distributor.settledAt": "结算时间",
  "distributor.amount": "金额",
  "tile.distributor": "分销中心",
  "tile.distributor.about": "管理兑换码、下级与结算",
} as const;

export default texts;

type Own = typeof texts;
declare module "../../i18n" {
  interface Texts extends Own {}
}
