import {
  CircleAlert,
  CircleCheck,
  type LucideIcon,
  MonitorSmartphone,
  Smartphone,
  TriangleAlert,
} from "lucide-react";
import { type ReactNode, useState } from "react";
import { failureText } from "../../account/reporter";
import { InstallDialog } from "../../codex/InstallDialog";
import { t } from "../../i18n";
import { call } from "../../native";
import { Problem } from "../../problem";
import { korvelService } from "../../service/control";
import { switchOn } from "../../service/switching";
import { ActionDialog } from "../../ui/ActionDialog";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { classes } from "../../ui/classes";
import { Switch } from "../../ui/fields";
import { ask } from "../../ui/questions";
import { ReservedSpace } from "../../ui/ReservedSpace";
import { Spinner } from "../../ui/Spinner";
import { toast } from "../../ui/toasts";
import { syncGrants } from "../../zelvo/grants";
import type { Readiness } from "../../zelvo/readiness";
import { standby } from "../../zelvo/standby";
import { BindDialog } from "./BindDialog";
import { type Reach, reachOf, type Situation, stateText } from "./rules";

type Tone = "accent" | "neutral" | "warn" | "danger";

const looks: Record<Tone, string> = {
  accent: "bg-accent-soft text-accent",
  neutral: "bg-sunken text-ink-faint",
  warn: "bg-warn-soft text-warn",
  danger: "bg-danger-soft text-danger",
};

const icons: Record<Reach, [Tone, LucideIcon | null]> = {
  connected: ["accent", MonitorSmartphone],
  ready: ["accent", CircleCheck],
  off: ["neutral", Smartphone],
  service: ["warn", TriangleAlert],
  notReady: ["warn", TriangleAlert],
  failed: ["danger", CircleAlert],
  starting: ["neutral", null],
  checking: ["neutral", null],
  noPhone: ["warn", Smartphone],
  noProject: ["warn", TriangleAlert],
  expired: ["warn", TriangleAlert],
};

type Open = "service" | "readiness" | "install" | "bind" | null;

/** Shows whether phones can reach this computer. If not, offers the one thing that helps. */
export function ReachCard({ now }: { now: Situation }) {
  const [open, setOpen] = useState<Open>(null);
  const [busy, setBusy] = useState(false);
  // Whether to let phones connect as soon as Codex has been installed.
  const [startAfter, setStartAfter] = useState(false);
  const { readiness, status, activeRunners } = now;
  const reach = reachOf(now);
  const on =
    now.service === "on" && readiness?.ok !== false && (status === "running" || status === "starting");

  const run = async (action: () => Promise<unknown>) => {
    setBusy(true);
    try {
      await action();
    } catch (error) {
      toast(failureText(error, "zelvo.card"), "danger");
    } finally {
      setBusy(false);
    }
  };
  // Lets phones connect. Doesn't throw if that fails, because the card shows the failure.
  const start = async () => {
    await standby.start().catch((error) => failureText(error, "zelvo.start"));
    void standby.checkReadiness();
  };
  /** Makes Codex use Korvel's service again after another program has changed Codex's configuration. */
  const renew = async () => {
    // The service may be off: it switches itself off when another program changes Codex's configuration.
    if (await korvelService.settled()) await korvelService.renew();
    else await enableService();
    await standby.checkReadiness();
  };

  const change = async (wanted: boolean) => {
    const text = wanted
      ? t("remote.on.text")
      : activeRunners > 0
        ? t("remote.off.tasks", { n: activeRunners })
        : t("remote.off.text");
    const title = t(wanted ? "remote.on.title" : "remote.off.title");
    const yes = t(wanted ? "remote.on.yes" : "remote.off.yes");
    if (!(await ask({ title, text, yes }))) return;
    if (!wanted) return run(() => standby.stop());
    return run(async () => {
      if (!(await korvelService.settled())) return setOpen("service");
      await start();
      if (!standby.state.get().readiness?.ok) setOpen("readiness");
    });
  };

  const install = (then: "start" | null) => {
    setStartAfter(then === "start");
    setOpen("install");
  };
  const installed = async () => {
    const found = await standby.checkReadiness();
    if (found.ok && startAfter) await run(start);
    else if (!found.ok) {
      const reason = found.reason!;
      const broken = found.failureKind === "not_working";
      toast(broken ? t("remote.install.stillBroken", { reason }) : reason, "warn");
    }
  };

  const [tone, Icon] = icons[reach];
  return (
    <Card>
      <ReservedSpace heightKey="reach" temporary={reach === "checking" || reach === "starting"}>
        <div className="flex items-start gap-4">
          <div className={classes("grid size-11 shrink-0 place-items-center rounded-full", looks[tone])}>
            {Icon ? <Icon size={20} aria-hidden /> : <Spinner />}
          </div>
          <div className="min-w-0 flex-1" role="status">
            <h2 className="text-lg">
              {reach === "connected"
                ? t("remote.reach.connected", { n: now.connectedPhones })
                : t(titles[reach])}
            </h2>
            <p className="max-w-xl text-ink-soft">{explanation(reach, now)}</p>
            <Remedy reach={reach} busy={busy} readiness={readiness}>
              {{
                service: () => setOpen("service"),
                check: () => run(() => standby.checkReadiness()),
                renew: () => run(renew),
                install: () => install(null),
                bind: () => setOpen("bind"),
                refresh: () => run(syncGrants),
                start: () => run(start),
              }}
            </Remedy>
          </div>
          <div className="flex shrink-0 items-center gap-2.5 pt-1">
            <span aria-hidden>{t("remote.switch")}</span>
            <Switch
              bare
              label={t("remote.switch")}
              on={on}
              disabled={busy || now.service === "changing"}
              onChange={(wanted) => void change(wanted)}
            />
          </div>
        </div>
        {status === "running" && (
          <dl className="mt-4 grid grid-cols-2 gap-4 border-t border-line pt-3 text-sm">
            <Tile name={t("remote.state")}>{t(stateText(now))}</Tile>
            <Tile name={t("remote.tasks")}>
              {activeRunners > 0 ? t("remote.tasks.some", { n: activeRunners }) : t("remote.tasks.none")}
            </Tile>
          </dl>
        )}
      </ReservedSpace>
      {open === "service" && <ServiceDialog onClose={() => setOpen(null)} onStart={start} />}
      {open === "readiness" && readiness && (
        <ReadinessDialog
          readiness={readiness}
          onClose={() => setOpen(null)}
          onInstall={() => install("start")}
          onRenew={async () => {
            await renew();
            await start();
            setOpen(null);
          }}
        />
      )}
      {open === "install" && (
        <InstallDialog onClose={() => setOpen(null)} onInstalled={installed} failureText={installFailure} />
      )}
      {open === "bind" && <BindDialog onClose={() => setOpen(null)} />}
    </Card>
  );
}

const Tile = ({ name, children }: { name: string; children: ReactNode }) => (
  <div>
    <dt className="text-ink-faint">{name}</dt>
    <dd>{children}</dd>
  </div>
);

const titles = {
  connected: "remote.reach.ready",
  ready: "remote.reach.ready",
  off: "remote.reach.off",
  service: "remote.reach.service",
  notReady: "remote.reach.notReady",
  failed: "remote.reach.failed",
  starting: "remote.reach.starting",
  checking: "remote.reach.checking",
  noPhone: "remote.reach.noPhone",
  noProject: "remote.reach.noProject",
  expired: "remote.reach.expired",
} as const satisfies Record<Reach, string>;

function explanation(reach: Reach, { readiness, error }: Situation): string | null {
  switch (reach) {
    case "notReady":
      return readiness?.reason ?? null;
    case "failed":
      return error;
    case "starting":
    case "checking":
      return null;
    default:
      return t(`remote.reach.${reach}Text`);
  }
}

interface RemedyProps {
  reach: Reach;
  busy: boolean;
  readiness: Readiness | null;
  children: Record<"service" | "check" | "renew" | "install" | "bind" | "refresh" | "start", () => void>;
}

/** The buttons that solve the problem which keeps phones from reaching this computer. */
function Remedy({ reach, busy, readiness, children: actions }: RemedyProps) {
  const button = (text: string, onClick: () => void, look: "primary" | "plain" = "plain", tip?: string) => (
    <Button key={text} look={look} busy={busy} title={tip} onClick={onClick}>
      {text}
    </Button>
  );
  const buttons: ReactNode[] = [];
  if (reach === "service") buttons.push(button(t("remote.reach.serviceAction"), actions.service, "primary"));
  if (reach === "noPhone") buttons.push(button(t("remote.phone.bind"), actions.bind, "primary"));
  if (reach === "expired") buttons.push(button(t("remote.reach.refresh"), actions.refresh));
  if (reach === "failed") buttons.push(button(t("common.retry"), actions.start));
  if (reach === "notReady") {
    if (readiness?.remedy === "open_official_app")
      buttons.push(button(t("remote.openApp"), () => void openApp(), "primary"));
    else if (readiness?.failureKind === "not_installed")
      buttons.push(button(t("remote.install"), actions.install, "primary"));
    else if (readiness?.failureKind === "not_working")
      buttons.push(button(t("remote.reinstall"), actions.install));
    else if (readiness?.failureKind === "relay_not_applied")
      buttons.push(button(t("remote.renew"), actions.renew, "primary"));
    buttons.push(button(t("remote.check"), actions.check, "plain", t("remote.check.tip")));
  }
  return buttons.length > 0 && <div className="mt-3 flex flex-wrap gap-2">{buttons}</div>;
}

async function openApp() {
  try {
    await call("open_codex_app");
    toast(t("remote.openApp.done"));
  } catch (error) {
    toast(failureText(error, "zelvo.openCodexApp"), "danger");
  }
}

interface DialogProps {
  onClose: () => void;
}

async function enableService() {
  if ((await switchOn()) !== "done") throw new Problem(t("remote.service.failed"));
}

function ServiceDialog({ onClose, onStart }: DialogProps & { onStart: () => Promise<void> }) {
  const enable = async () => {
    await enableService();
    await onStart();
    onClose();
  };
  return (
    <ActionDialog
      title={t("remote.service.title")}
      action={t("remote.service.yes")}
      cancel={t("remote.later")}
      onCancel={onClose}
      onAction={enable}
    >
      {t("remote.service.text")}
    </ActionDialog>
  );
}

interface ReadinessProps extends DialogProps {
  readiness: Readiness;
  onInstall: () => void;
  onRenew: () => Promise<void>;
}

function ReadinessDialog({ onClose, onInstall, onRenew, ...props }: ReadinessProps) {
  // Keep showing the problem with which the dialog opened. `props.readiness` already changes while the
  // dialog's button is solving it.
  const [{ failureKind, remedy, reason, codexPath }] = useState(props.readiness);
  if (failureKind === "relay_not_applied")
    return (
      <ActionDialog
        title={t("remote.ready.notApplied")}
        action={t("remote.renewAndStart")}
        cancel={t("remote.later")}
        onCancel={onClose}
        onAction={onRenew}
      >
        {reason}
      </ActionDialog>
    );
  const broken = failureKind === "not_working";
  const opens = remedy === "open_official_app";
  const title = broken
    ? "remote.ready.notWorking"
    : opens
      ? "remote.ready.openFirst"
      : "remote.ready.installFirst";
  return (
    <ActionDialog
      title={t(title)}
      action={t(opens ? "remote.openApp" : broken ? "remote.reinstallAndStart" : "remote.installAndStart")}
      cancel={t("remote.later")}
      onCancel={onClose}
      onAction={opens ? () => openApp().then(onClose) : onInstall}
    >
      <p>{reason}</p>
      {broken && <p className="mt-2">{t("remote.ready.notWorkingText")}</p>}
      {broken && codexPath && (
        <p className="mt-2 break-all select-text">{t("remote.ready.found", { path: codexPath })}</p>
      )}
    </ActionDialog>
  );
}

/**
 * Returns the text for a failed installation. Replaces texts that send the user to Codex's website, because
 * the installation may have failed just because that website can't be reached.
 */
function installFailure(error: unknown): string {
  const text = failureText(error, "zelvo.installCodexCli");
  return /官网|手动安装|官方指引/.test(text) ? t("remote.install.failed") : text;
}
