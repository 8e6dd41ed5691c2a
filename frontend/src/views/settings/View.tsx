import { useEffect, useRef, useState } from "react";
import { t } from "../../i18n";
import { openView, type ViewProps } from "../../navigation";
import { signOut } from "../../signin/lifecycle";
import { ActionDialog } from "../../ui/ActionDialog";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Page } from "../../ui/Page";
import { Row } from "../../ui/Row";
import { AccountCard } from "./Account";
import { DevicesCard } from "./Devices";
import { GeneralCard } from "./General";
import { InvoicesCard } from "./Invoices";

export default function Settings({ target }: ViewProps) {
  const [leaving, setLeaving] = useState(false);
  const invoices = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (target === "invoice") invoices.current?.scrollIntoView();
  }, [target]);
  return (
    <Page title={t("menu.settings")}>
      <AccountCard />
      <InvoicesCard ref={invoices} />
      <GeneralCard />
      <Card className="py-2">
        <Row label={t("codexConfig.title")} hint={t("codexConfig.intro")}>
          <Button onClick={() => void openView("codexconfig")}>{t("common.open")}</Button>
        </Row>
      </Card>
      <DevicesCard />
      <Card title={t("settings.section.accountActions")}>
        <Row label={t("logout.confirm")} hint={t("logout.desc")}>
          <Button onClick={() => setLeaving(true)}>{t("logout.confirm")}</Button>
        </Row>
      </Card>
      {leaving && (
        <ActionDialog
          title={t("logout.title")}
          action={t("logout.confirm")}
          onCancel={() => setLeaving(false)}
          onAction={signOut}
        >
          {t("logout.desc")}
        </ActionDialog>
      )}
    </Page>
  );
}

declare module "../../navigation" {
  interface Views {
    settings: true;
  }
}
