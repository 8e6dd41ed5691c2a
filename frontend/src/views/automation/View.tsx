import { useMutation, useQuery } from "@tanstack/react-query";
import { Copy, Sparkles } from "lucide-react";
import { useState } from "react";
import { codexRestart } from "../../codex/restart";
import { t } from "../../i18n";
import { call } from "../../native";
import type { DesktopCliStatus } from "../../native/contract";
import { useLeaveGuard } from "../../navigation";
import { textOf } from "../../problem";
import { queries } from "../../queries";
import { Answer } from "../../ui/Answer";
import { Button, IconButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { copyText } from "../../ui/copy";
import { Switch } from "../../ui/fields";
import { Badge, Notice } from "../../ui/Notice";
import { Page } from "../../ui/Page";
import { ask } from "../../ui/questions";
import { Row } from "../../ui/Row";
import { toast } from "../../ui/toasts";
import { LogCard } from "./LogCard";
import { commandLine } from "./rules";
import { SkillDialog } from "./SkillDialog";

const statusKey = ["desktopCli", "status"];

/** Lets other programs on this computer use Codex and Korvel through the command line. */
export default function Automation() {
  const action = useMutation({
    mutationKey: ["desktopCli", "view"],
    mutationFn: ({ run }: Action) => run(),
    onSuccess: (status) => queries.setQueryData(statusKey, status),
  });
  const query = useQuery({
    queryKey: statusKey,
    queryFn: () => call("desktop_cli_status"),
    refetchInterval: () => !action.isPending && 5_000,
    refetchOnWindowFocus: "always",
  });
  useLeaveGuard({ busy: action.isPending });
  const cardProps = (card: Action["card"]) => ({
    act: (run: Action["run"]) => action.mutateAsync({ card, run }),
    busy: action.isPending,
    failure: action.variables?.card === card && action.error ? textOf(action.error) : null,
  });
  return (
    <Page title={t("settings.lab.automation.title")} intro={t("cli.intro")}>
      <Answer query={query} failed={t("cli.loadFailed")}>
        {(status) => (
          <>
            <AccessCard status={status} {...cardProps("access")} />
            <SkillCard status={status} {...cardProps("skill")} />
            <LogCard entries={status.logs} />
          </>
        )}
      </Answer>
    </Page>
  );
}

interface Action {
  card: "access" | "skill";
  run: () => Promise<DesktopCliStatus>;
}

interface CardProps {
  status: DesktopCliStatus;
  /** Calls `run`, which must return the new status. If `run` fails, `failure` says why. */
  act: (run: Action["run"]) => Promise<unknown>;
  busy: boolean;
  failure: string | null;
}

const Failure = ({ text }: { text: string | null }) =>
  text && (
    <Notice tone="danger" className="mt-3">
      {text}
    </Notice>
  );

function AccessCard({ status: { enabled, installed, cliPath }, act, busy, failure }: CardProps) {
  const change = (enabled: boolean) =>
    act(() => call("set_desktop_cli_enabled", { enabled })).catch(() => {
      // Nothing to do: the card already shows the error.
    });
  return (
    <Card className="py-3">
      <Switch
        label={t("cli.access")}
        hint={t("cli.accessBrief")}
        on={enabled}
        disabled={busy}
        onChange={(on) => void change(on)}
      />
      {enabled && installed && (
        <>
          <CopyRow label={t("cli.path")} text={cliPath} action={t("cli.copyPath")} />
          <CopyRow
            label={t("cli.example")}
            text={commandLine(cliPath, "codex --help")}
            action={t("cli.copyExample")}
          />
        </>
      )}
      <p className="mt-1 mb-1.5 max-w-[70ch] text-sm text-ink-faint">{t("cli.accessDetails")}</p>
      <Failure text={failure} />
    </Card>
  );
}

const CopyRow = ({ label, text, action }: { label: string; text: string; action: string }) => (
  <Row label={label} hint={<code className="font-mono break-all">{text}</code>}>
    <IconButton label={action} icon={<Copy size={15} aria-hidden />} onClick={() => void copyText(text)} />
  </Row>
);

function SkillCard({ status, act, busy, failure }: CardProps) {
  const { enabled, desktop, skillInstalled, skillUpdateAvailable, skillConflict } = status;
  const [creating, setCreating] = useState(false);
  const update = skillInstalled && skillUpdateAvailable;

  const run = async (command: "install_desktop_cli_skill" | "uninstall_desktop_cli_skill", done: string) => {
    try {
      await act(() => call(command));
    } catch {
      return; // The card shows the failure.
    }
    if (command === "install_desktop_cli_skill") void codexRestart.noteSettings();
    toast(done, "accent");
  };
  const install = () =>
    run("install_desktop_cli_skill", t(update ? "cli.skillUpdateDone" : "cli.skillInstallDone"));
  const uninstall = async () => {
    const sure = await ask({
      title: t("cli.skillUninstallTitle"),
      text: t("cli.skillUninstallText"),
      yes: t("cli.uninstallSkill"),
      danger: true,
    });
    if (sure) await run("uninstall_desktop_cli_skill", t("cli.skillUninstallDone"));
  };

  return (
    <Card
      title={
        <span className="flex items-center gap-2">
          {t("cli.skill")}
          {skillInstalled && (
            <Badge tone={update ? "warn" : "accent"}>
              {t(update ? "cli.skillOutdated" : "cli.skillInstalled")}
            </Badge>
          )}
        </span>
      }
      action={
        <div className="flex gap-2">
          {skillInstalled && (
            <Button look="quiet" disabled={busy} onClick={() => void uninstall()}>
              {t("cli.uninstallSkill")}
            </Button>
          )}
          {(!skillInstalled || update) && (
            <Button look="primary" busy={busy} disabled={skillConflict} onClick={() => void install()}>
              {t(update ? "cli.skillUpdate" : "cli.installSkill")}
            </Button>
          )}
        </div>
      }
    >
      <p className="-mt-2 max-w-[70ch] text-ink-soft">{t("cli.skillAbout")}</p>
      {skillConflict && (
        <Notice tone="warn" className="mt-3">
          {t("cli.skillConflict")}
        </Notice>
      )}
      {!enabled && <Notice className="mt-3">{t("cli.skillDisabled")}</Notice>}
      {enabled && !desktop.relayReady && <Notice className="mt-3">{t("cli.skillRelayRequired")}</Notice>}
      <Failure text={failure} />
      <h3 className="mt-4 mb-1">{t("cli.skillUse")}</h3>
      <ol className="list-decimal pl-5 text-ink-soft marker:text-ink-faint">
        <li>{t("cli.skillUseStep1")}</li>
        <li>{t("cli.skillUseStep2")}</li>
        <li>{t("cli.skillUseStep3")}</li>
      </ol>
      <div className="mt-2 flex items-center justify-between gap-2 rounded-lg bg-sunken py-1 pr-1 pl-3">
        <div className="min-w-0 select-text">{t("cli.skillExample")}</div>
        <IconButton
          label={t("cli.copyExample")}
          icon={<Copy size={15} aria-hidden />}
          onClick={() => void copyText(t("cli.skillExample"))}
        />
      </div>
      <Button
        look="quiet"
        className="mt-3 -ml-3"
        icon={<Sparkles size={15} aria-hidden />}
        onClick={() => setCreating(true)}
      >
        {t("cli.skillCreate")}
      </Button>
      {creating && <SkillDialog onClose={() => setCreating(false)} />}
    </Card>
  );
}

declare module "../../navigation" {
  interface Views {
    automation: true;
  }
}
