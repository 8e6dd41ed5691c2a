import { useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { failureText } from "../../account/reporter";
import { InstallDialog } from "../../codex/InstallDialog";
import { codexAppQuery } from "../../codex/restart";
import { codexCliQuery, codexPreference, useCodex } from "../../codex/target";
import { t } from "../../i18n";
import { call } from "../../native";
import { Problem } from "../../problem";
import { earlierThreadsSeen, useEarlierThreads } from "../../service/threads";
import { ActionDialog } from "../../ui/ActionDialog";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Row } from "../../ui/Row";
import { SegmentedControl } from "../../ui/SegmentedControl";
import { toast } from "../../ui/toasts";

/**
 * Shows which Codex is installed on this computer. If Codex hides threads because they belong to another
 * provider, a button makes Codex show them again.
 */
export function CodexCard() {
  const { host } = useCodex();
  const app = useQuery(codexAppQuery).data;
  const cli = useQuery(codexCliQuery).data;
  const [installing, setInstalling] = useState(false);
  return (
    <Card title={t("conn.codexEnvironment.title")}>
      <div className="divide-y divide-line">
        {cli && (
          <Row
            label="Codex CLI"
            hint={
              cli.installed
                ? [cli.version, cli.path].filter(Boolean).join(" · ")
                : t("conn.codexEnvironment.missing")
            }
          >
            {!cli.installed && <Button onClick={() => setInstalling(true)}>{t("dev.install.action")}</Button>}
          </Row>
        )}
        {app && (
          <Row
            label="ChatGPT"
            hint={
              app.installed
                ? [app.version, app.path].filter(Boolean).join(" · ")
                : t(app.supported ? "conn.codexEnvironment.missing" : "conn.codexEnvironment.app.unsupported")
            }
          />
        )}
        {app?.installed && cli?.installed && (
          <Row label={t("conn.codexEnvironment.host")} hint={t("conn.codexEnvironment.host.hint")}>
            <SegmentedControl
              label={t("conn.codexEnvironment.host")}
              value={host}
              onChange={codexPreference.set}
              options={[
                { value: "app", label: "ChatGPT" },
                { value: "cli", label: "Codex CLI" },
              ]}
            />
          </Row>
        )}
        <EarlierThreads />
      </div>
      {installing && <InstallDialog onClose={() => setInstalling(false)} />}
    </Card>
  );
}

function EarlierThreads() {
  const { data, refetch } = useEarlierThreads();
  const [asking, setAsking] = useState(false);
  const isShown = Boolean(data?.active);
  useEffect(() => {
    if (isShown) earlierThreadsSeen.set("yes");
  }, [isShown]);
  if (!data?.active) return null;

  const adopt = async () => {
    const { migrated, skipped } = await call("adopt_codex_legacy_threads");
    const left = (await refetch()).data?.active;
    if (skipped) throw new Problem(skipped);
    setAsking(false);
    toast(t("conn.codexEnvironment.legacy.doneTitle", { count: migrated }), "accent");
    if (left) toast(t("conn.codexEnvironment.legacy.open", { count: left }));
  };
  const count = data.active;
  return (
    <Row
      label={t("conn.codexEnvironment.legacy.title")}
      hint={t("conn.codexEnvironment.legacy.hint", { count })}
    >
      <Button onClick={() => setAsking(true)}>{t("conn.codexEnvironment.legacy.action")}</Button>
      {asking && (
        <ActionDialog
          title={t("conn.legacyAdopt.title", { count })}
          action={t("conn.codexEnvironment.legacy.action")}
          failureText={(error) =>
            t("conn.codexEnvironment.legacy.failed", { reason: failureText(error, "codex.adopt") })
          }
          onCancel={() => setAsking(false)}
          onAction={adopt}
        >
          <ul className="list-disc space-y-1 pl-5">
            <li>{t("conn.legacyAdopt.moves")}</li>
            <li>{t("conn.legacyAdopt.models")}</li>
            {data.archived > 0 && <li>{t("conn.legacyAdopt.archived", { count: data.archived })}</li>}
            <li>{t("conn.legacyAdopt.backup")}</li>
          </ul>
        </ActionDialog>
      )}
    </Row>
  );
}
