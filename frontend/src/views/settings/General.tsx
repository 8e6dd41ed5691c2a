import { useQuery } from "@tanstack/react-query";
import { Monitor, Moon, Sun } from "lucide-react";
import { failureText } from "../../account/reporter";
import { useLaunchAtLogin } from "../../desktop/launchAtLogin";
import { useNetworkProxy } from "../../desktop/networkProxy";
import { staysAwake, stayAwake } from "../../desktop/sleep";
import { chooseTheme, useThemeMode } from "../../desktop/theme";
import { t } from "../../i18n";
import { call } from "../../native";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Switch } from "../../ui/fields";
import { Notice } from "../../ui/Notice";
import { Row } from "../../ui/Row";
import { SegmentedControl } from "../../ui/SegmentedControl";
import { toast } from "../../ui/toasts";
import { useWatched } from "../../watched";

export function GeneralCard() {
  const [atLogin, setAtLogin] = useLaunchAtLogin();
  return (
    <Card title={t("settings.section.general")}>
      <div className="flex flex-col gap-1">
        <NotificationNotice />
        <Row label={t("settings.theme.title")}>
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
        </Row>
        <NetworkProxy />
        <Switch
          label={t("settings.autolaunch.title")}
          hint={t("settings.autolaunch.hint")}
          on={atLogin}
          onChange={(on) => void setAtLogin(on)}
        />
        <StayAwake />
      </div>
    </Card>
  );
}

function NetworkProxy() {
  const { query, change, mode } = useNetworkProxy();
  const shown = change.isPending ? change.variables : mode;
  if (query.error && !mode)
    return (
      <Row label={t("settings.networkProxy.title")} hint={t("settings.networkProxy.readFailed")}>
        <Button onClick={() => change.mutate("direct")}>{t("settings.networkProxy.unused")}</Button>
        <Button onClick={() => change.mutate("system")}>{t("settings.networkProxy.used")}</Button>
      </Row>
    );
  return (
    <>
      <Switch
        label={t("settings.networkProxy.title")}
        hint={t(shown === "system" ? "settings.networkProxy.pac" : "settings.networkProxy.off")}
        on={shown === "system"}
        disabled={!mode || change.isPending}
        onChange={(on) => change.mutate(on ? "system" : "direct")}
      />
      {change.error && <Notice tone="danger">{t("settings.networkProxy.saveFailed")}</Notice>}
    </>
  );
}

function StayAwake() {
  const on = useWatched(staysAwake);
  const change = (next: boolean) =>
    stayAwake(next).catch((error) => toast(failureText(error, "settings.stayAwake"), "danger"));
  return (
    <Switch
      label={t("settings.preventAutomaticSleep.title")}
      hint={t("settings.preventAutomaticSleep.hint")}
      on={on}
      onChange={(next) => void change(next)}
    />
  );
}

/** Tells the user that notifications are forbidden. Only the system's settings can allow them again. */
function NotificationNotice() {
  const { data } = useQuery({
    queryKey: ["notification-authorization"],
    queryFn: () => call("notification_authorization"),
    refetchOnWindowFocus: "always",
  });
  if (data !== "denied") return null;
  const open = () =>
    call("open_notification_settings").catch((error) =>
      toast(failureText(error, "settings.notify"), "danger"),
    );
  return (
    <Notice
      tone="warn"
      className="mb-2"
      action={
        <Button className="h-7" onClick={open}>
          {t("settings.notify.open")}
        </Button>
      }
    >
      {t("settings.notify.denied")}
    </Notice>
  );
}
