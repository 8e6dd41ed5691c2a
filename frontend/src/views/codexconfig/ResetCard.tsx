import { useState } from "react";
import { t } from "../../i18n";
import type { ResetPlan } from "../../native/contract";
import { Problem } from "../../problem";
import { korvelService } from "../../service/control";
import { giveCodexBack } from "../../service/switching";
import { ActionDialog } from "../../ui/ActionDialog";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Row } from "../../ui/Row";
import { planText } from "./rules";
import { readAgain } from "./snapshot";

/** Removes from Codex's configuration what Korvel has written there. */
export function ResetCard({ plan }: { plan: ResetPlan }) {
  const [asking, setAsking] = useState(false);
  const reset = async () => {
    const outcome = await giveCodexBack();
    await readAgain();
    const { failure, restoreFailure } = korvelService.state.get();
    const reason = outcome === "busy" ? t("codexConfig.reset.busy") : (failure?.text ?? restoreFailure);
    if (outcome !== "cancelled" && reason) throw new Problem(reason);
    setAsking(false);
  };
  return (
    <Card className="py-2">
      <Row
        label={t("codexConfig.reset.title")}
        hint={t(plan.available ? "codexConfig.reset.text" : "codexConfig.reset.nothing")}
      >
        <Button disabled={!plan.available} onClick={() => setAsking(true)}>
          {t("settings.codexConfig.reset.action")}
        </Button>
      </Row>
      {asking && (
        <ActionDialog
          title={t("codexConfig.reset.question")}
          action={t("settings.codexConfig.reset.action")}
          danger
          onCancel={() => setAsking(false)}
          onAction={reset}
        >
          <Items title={t("codexConfig.reset.removes")} items={plan.removes.map(planText)} />
          <Items title={t("codexConfig.reset.keeps")} items={plan.keeps.map(planText)} />
        </ActionDialog>
      )}
    </Card>
  );
}

const Items = ({ title, items }: { title: string; items: string[] }) => (
  <section className="mt-2">
    <h3 className="text-ink">{title}</h3>
    <ul role="none" className="mt-1 list-disc pl-5">
      {items.map((item) => (
        <li key={item}>{item}</li>
      ))}
    </ul>
  </section>
);
