import { Monitor, Moon, Sun } from "lucide-react";
import { useState } from "react";
import { chooseTheme, useThemeMode } from "../../app/theme";
import { t } from "../../i18n";
import { signOut } from "../../session/lifecycle";
import { ActionDialog } from "../../ui/ActionDialog";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Page } from "../../ui/Page";
import { SegmentedControl } from "../../ui/SegmentedControl";

export function Settings() {
  const [leaving, setLeaving] = useState(false);
  return (
    <Page title={t("menu.settings")}>
      <Card title={t("settings.section.general")}>
        <div className="flex items-center justify-between gap-4">
          {t("settings.theme.title")}
          <SegmentedControl
            label={t("settings.theme.title")}
            value={useThemeMode()}
            onChange={chooseTheme}
            options={[
              { value: "system", label: t("settings.theme.system"), icon: <Monitor size={15} aria-hidden /> },
              { value: "light", label: t("settings.theme.light"), icon: <Sun size={15} aria-hidden /> },
              { value: "dark", label: t("settings.theme.dark"), icon: <Moon size={15} aria-hidden /> },
            ]}
          />
        </div>
      </Card>
      <Card title={t("settings.section.accountActions")}>
        <div className="flex items-center justify-between gap-4">
          <span className="text-ink-soft text-pretty">{t("logout.desc")}</span>
          <Button onClick={() => setLeaving(true)}>{t("logout.confirm")}</Button>
        </div>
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
