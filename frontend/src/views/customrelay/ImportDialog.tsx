import { useState } from "react";
import { failureText } from "../../account/reporter";
import { t } from "../../i18n";
import { call } from "../../native";
import type { CcSwitchImport, CcSwitchScan } from "../../native/contract";
import { signedInUserId } from "../../relays/services";
import { ActionDialog } from "../../ui/ActionDialog";
import { Checkbox } from "../../ui/fields";
import { Notice } from "../../ui/Notice";
import { toast } from "../../ui/toasts";
import { showServices } from "./actions";

/** Imports the model services that the user has set up for Codex in CC Switch, another program. */
export function ImportDialog({ scan, onClose }: { scan: CcSwitchScan; onClose: () => void }) {
  const { candidates, message } = scan;
  const [left, setLeft] = useState<ReadonlySet<string>>(new Set());
  const [skipped, setSkipped] = useState<CcSwitchImport["skipped"]>([]);
  const chosen = candidates.filter(({ id, blocked, hasApiKey }) => !blocked && hasApiKey && !left.has(id));

  const run = async () => {
    const items = chosen.map(({ id, name, baseUrl }) => ({ id, name, baseUrl }));
    const result = await call("import_cc_switch_codex_providers", { ownerUserId: signedInUserId(), items });
    showServices(result.summary);
    if (result.imported) toast(t("customRelay.importDone", { count: result.imported }), "accent");
    if (result.skipped.length) setSkipped(result.skipped);
    else onClose();
  };
  if (skipped.length)
    return (
      <ActionDialog
        title={t("customRelay.importAction")}
        action={t("common.gotIt")}
        cancel={null}
        onCancel={onClose}
        onAction={onClose}
      >
        <p className="mb-2">{t("customRelay.importSkipped")}</p>
        <ul className="flex flex-col gap-1">
          {skipped.map(({ name, reason }, index) => (
            <li key={index}>
              <span className="font-medium text-ink">{name}</span> {reason}
            </li>
          ))}
        </ul>
      </ActionDialog>
    );
  const toggle = (id: string) => {
    const next = new Set(left);
    if (!next.delete(id)) next.add(id);
    setLeft(next);
  };
  return (
    <ActionDialog
      title={t("customRelay.importAction")}
      action={t("customRelay.importSelected", { count: chosen.length })}
      disabled={chosen.length === 0}
      failureText={(error) => failureText(error, "customRelay.import")}
      onCancel={onClose}
      onAction={run}
    >
      <p className="mb-3">{t("customRelay.importSafety")}</p>
      {message && <Notice tone="warn">{message}</Notice>}
      {!message && candidates.length === 0 && <p>{t("customRelay.importNone")}</p>}
      <ul className="divide-y divide-line">
        {candidates.map(({ id, name, baseUrl, hasApiKey, blocked, note }) => (
          <li key={id}>
            <label className="flex items-center gap-3 py-2">
              <Checkbox
                checked={chosen.some((each) => each.id === id)}
                disabled={blocked || !hasApiKey}
                onChange={() => toggle(id)}
              />
              <span className="min-w-0">
                <span className="block truncate text-ink">{name || baseUrl}</span>
                <span className="block truncate text-sm text-ink-faint">
                  {[baseUrl, note ?? (hasApiKey ? null : t("customRelay.importNoKey"))]
                    .filter(Boolean)
                    .join(" · ")}
                </span>
              </span>
            </label>
          </li>
        ))}
      </ul>
    </ActionDialog>
  );
}
