import { useId, useState } from "react";
import { t } from "../../i18n";
import { TextButton } from "../../ui/Button";
import { classes } from "../../ui/classes";
import { Checkbox } from "../../ui/fields";

interface Props {
  agreed: boolean;
  onChange: (agreed: boolean) => void;
}

/**
 * The checkbox for the agreement, which users must accept before they can pay. The link shows the agreement's
 * text.
 */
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
      {/* This line turns invisible but takes up its space, so that the buttons below don't move. */}
      <p className={classes("text-sm text-ink-faint", agreed && "invisible")}>{t("agreement.first")}</p>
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
          {sections.map((section) => (
            <section
              key={section}
              className={classes(
                "mt-3",
                section === "refunds" && "rounded-lg bg-warn-soft px-3 py-2 text-ink",
              )}
            >
              <h4 className="font-medium text-ink">{t(`agreement.${section}`)}</h4>
              <p>{t(`agreement.${section}.text`)}</p>
            </section>
          ))}
        </article>
      )}
    </div>
  );
}

const sections = [
  "service",
  "credits",
  "refunds",
  "rest",
  "account",
  "lawful",
  "invoices",
  "privacy",
  "changes",
] as const;
