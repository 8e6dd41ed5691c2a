import { useId, useState } from "react";
import { t } from "../../i18n";
import { TextButton } from "../../ui/Button";
import { classes } from "../../ui/classes";
import { Checkbox } from "../../ui/fields";

interface Props {
  agreed: boolean;
  onChange: (agreed: boolean) => void;
}

/** Nobody pays without having agreed; the link unfolds what to. */
export function AgreementCheck({ agreed, onChange }: Props) {
  const [open, setOpen] = useState(false);
  const id = useId();
  return (
    <div className="mt-4">
      <div className="flex items-center gap-1">
        <label className="flex min-h-8 items-center gap-2">
          <Checkbox checked={agreed} onChange={(event) => onChange(event.target.checked)} />
          {t("agreement.agree")}
        </label>
        <TextButton aria-expanded={open} aria-controls={id} onClick={() => setOpen(!open)}>
          {t("agreement.link")}
        </TextButton>
      </div>
      {!agreed && <p className="text-sm text-ink-faint">{t("agreement.first")}</p>}
      {open && (
        <article
          id={id}
          tabIndex={0}
          aria-label={t("agreement.title")}
          className="mt-3 max-h-64 overflow-y-auto rounded-lg border border-line bg-canvas px-4 py-3 text-sm"
        >
          <h3 className="text-base text-ink">{t("agreement.title")}</h3>
          <p className="text-ink-faint">{t("agreement.since")}</p>
          <p className="mt-2">{t("agreement.intro")}</p>
          {sections.map(({ title, text, important }) => (
            <section
              key={title}
              className={classes("mt-3", important && "rounded-lg bg-warn-soft px-3 py-2 text-ink")}
            >
              <h4 className="font-medium text-ink">{title}</h4>
              <p>{text}</p>
            </section>
          ))}
        </article>
      )}
    </div>
  );
}

const sections: { title: string; text: string; important?: boolean }[] = [
  {
    title: "一、服务内容与算力性质",
    text: "算力是预付的服务使用权，用于通过 Korvel 调用模型。算力不是货币或储值，不能提现，也不能转让给他人。",
  },
  {
    title: "二、到账与计费",
    text: "付款成功后，算力通常即时到账，并按实际消耗的 Token 扣减：1 元 = 10,000 算力。算力不会按周期清零。",
  },
  {
    title: "三、退款政策(请重点阅读)",
    text: "算力属于数字化商品，依法不适用七天无理由退货。充值成功后不予退款，请按需要选择金额。",
    important: true,
  },
  {
    title: "四、不可抗力下的剩余额度退回",
    text: "如因不可抗力使服务无法继续，我们将按比例把剩余算力对应的金额，退回到与注册手机号对应的支付宝账户。",
  },
  {
    title: "五、账户与安全",
    text: "算力绑定在注册手机号对应的账户上。请妥善保管手机号和验证码，不要让他人使用你的账户。",
  },
  {
    title: "六、合规使用",
    text: "请仅将服务用于合法用途。对违反法律法规的使用，我们可以暂停或终止服务。",
  },
  { title: "七、发票", text: "你可以就实际支付的金额申请发票。" },
  {
    title: "八、个人信息",
    text: "我们只在完成付款、提供服务和开具发票所必需的范围内使用你的个人信息。",
  },
  {
    title: "九、协议变更与适用法律",
    text: "本协议可能调整，调整后会在此处更新。本协议适用中华人民共和国法律。",
  },
];
