import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { failureText } from "../../account/reporter";
import { codexRestart } from "../../codex/restart";
import { t } from "../../i18n";
import { call } from "../../native";
import type { CodexModelSelection, ModelDigest } from "../../native/contract";
import { useLeaveGuard } from "../../navigation";
import { Button } from "../../ui/Button";
import { Select } from "../../ui/fields";
import { Notice } from "../../ui/Notice";
import { toast } from "../../ui/toasts";
import { modelsQuery, readAgain } from "./snapshot";

/** Lets the user choose the model with which Codex starts, or leave that to Codex. */
export function DefaultModel({ model, provider }: { model: ModelDigest; provider: string | null }) {
  const options = useQuery(modelsQuery);
  const expected: CodexModelSelection = { model: model.model, effort: model.reasoningEffort };
  const [changed, setChanged] = useState<CodexModelSelection | null>(null);
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  useLeaveGuard({ busy, unsaved: changed !== null });

  const chosen = changed ?? expected;
  const models = options.data?.models ?? [];
  const known = models.find(({ id }) => id === chosen.model);
  // If the chosen model isn't in Codex's menu, its reasoning efforts are unknown, so offer none.
  const offered = known?.efforts ?? [];
  const choose = (selection: CodexModelSelection) => {
    const same = selection.model === expected.model && selection.effort === expected.effort;
    setChanged(same ? null : selection);
  };
  const chooseModel = (id: string) => {
    const efforts = models.find((each) => each.id === id)?.efforts ?? [];
    choose({ model: id || null, effort: efforts.includes(chosen.effort ?? "") ? chosen.effort : null });
  };
  const save = async () => {
    setBusy(true);
    setFailure(null);
    try {
      const restart = await call("set_codex_model_defaults", {
        selection: chosen,
        expected,
        expectedProvider: provider,
      });
      if (restart) void codexRestart.noteSettings();
      await readAgain();
      setChanged(null);
      toast(t("codexConfig.default.saved"), "accent");
    } catch (error) {
      setFailure(failureText(error, "codexConfig.default"));
    } finally {
      setBusy(false);
    }
  };
  const withCurrent = (values: { value: string; label: string }[], current: string | null) =>
    current && !values.some(({ value }) => value === current)
      ? [{ value: current, label: current }, ...values]
      : values;
  return (
    <>
      <div className="flex flex-wrap items-end gap-3">
        <Select
          className="min-w-48 flex-1"
          label={t("codexConfig.default.model")}
          disabled={busy || !options.data}
          value={chosen.model ?? ""}
          options={[
            { value: "", label: t("codexConfig.default.byCodex") },
            ...withCurrent(
              models.map(({ id, name }) => ({ value: id, label: name })),
              chosen.model,
            ),
          ]}
          onChange={chooseModel}
        />
        <Select
          className="w-36"
          label={t("codexConfig.default.effort")}
          disabled={busy || !options.data}
          value={chosen.effort ?? ""}
          options={[
            { value: "", label: t("codexConfig.default.byModel") },
            ...withCurrent(
              offered.map((effort) => ({ value: effort, label: effort })),
              chosen.effort,
            ),
          ]}
          onChange={(effort) => choose({ ...chosen, effort: effort || null })}
        />
        <Button look="primary" className="h-9" busy={busy} disabled={!changed} onClick={save}>
          {t("common.save")}
        </Button>
      </div>
      {(failure || options.error) && (
        <Notice
          tone={failure ? "danger" : "warn"}
          className="mt-3"
          action={
            !failure && (
              <Button look="quiet" onClick={() => options.refetch()}>
                {t("common.retry")}
              </Button>
            )
          }
        >
          {failure ?? failureText(options.error, "codexConfig.models")}
        </Notice>
      )}
    </>
  );
}
